export const EMPTY_ACTION_EVENT = 'quor-document-empty-action'

export const askFromEmptyDock = (detail: 'create' | 'quickOpen') =>
  window.dispatchEvent(new CustomEvent(EMPTY_ACTION_EVENT, { detail }))
