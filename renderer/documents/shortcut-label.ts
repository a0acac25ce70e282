/** A key of the panel, with the system's own modifier before it. */
export const shortcutLabel = (key: string) =>
  (/Mac|iPhone|iPad/i.test(navigator.platform) ? '⌘' : 'Ctrl+') + key
