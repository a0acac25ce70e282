/** The product's website; a build for another service names its own. */
export const WEBSITE = import.meta.env.VITE_WEBSITE_ORIGIN || 'https://quorvex.example'
