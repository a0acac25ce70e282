export const SEARCH_PATH = '/search/mcp'

/** What the app is given as `QUOR_WEB_SEARCH_URL`. */
export const searchAddress = (origin: string) => origin + SEARCH_PATH
