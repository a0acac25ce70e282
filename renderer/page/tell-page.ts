/** Speaks to whoever listens on the window: so areas meet that don't know each other. */
export const tellPage = (event: string, detail?: unknown) =>
  void window.dispatchEvent(new CustomEvent(event, { detail }))
