import { onMac } from '#renderer/page'

/** A key of the panel, with the system's own modifier before it. */
export const shortcutLabel = (key: string) => (onMac ? '⌘' : 'Ctrl+') + key
