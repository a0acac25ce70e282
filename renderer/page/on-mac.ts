/** Whether the window is on a Mac, which has its own keys and its own names for things. */
export const onMac = globalThis.navigator?.platform.includes('Mac') ?? false
