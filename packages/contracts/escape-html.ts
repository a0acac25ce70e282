/** Text that is to stand in HTML, also within quotes. */
export const escapeHtml = (text = '') => text.replace(/[&<>"']/g, sign => `&#${sign.charCodeAt(0)};`)
