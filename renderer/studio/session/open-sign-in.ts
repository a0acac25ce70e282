/** The window's frame hears it and shows the panel in which users sign in. */
export const openSignIn = () => void window.dispatchEvent(new Event('quor-desktop-account'))
