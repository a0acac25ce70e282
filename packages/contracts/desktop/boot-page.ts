/**
 * Path of a blank page that the local server gives to everyone. A window opens on it, gets its cookie there and
 * goes on to the app.
 */
export const BOOT_PAGE = '/boot.html'

/** The cookie that admits the window to the local server. Its value is the token of this start. */
export const TOKEN_COOKIE = 'quor_desktop'
