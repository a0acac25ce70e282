/** How long the host waits for the page to save, before the window closes, reloads or changes account. */
export const HOST_SAVE_MS = 15_000

/** After this the page itself gives up what may stay behind: later, the host would refuse to go on. */
export const PAGE_SAVE_MS = HOST_SAVE_MS - 5000
