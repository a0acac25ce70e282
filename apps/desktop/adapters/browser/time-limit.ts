/** For one action or one event of the user, its wait in the queue included. */
export const TIME_LIMIT_MS = 30_000

/** The library gave up waiting, while the page may still be at it. */
export const isTimeout = (error: unknown) => (error as Error | undefined)?.name === 'TimeoutError'
