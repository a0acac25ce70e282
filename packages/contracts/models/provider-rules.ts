/** What the editor checks before it sends a provider, and the store again before it keeps one. */
export const PROVIDER_ID_FORM = /^[A-Za-z0-9][A-Za-z0-9._-]{0,40}$/
export const PROVIDER_LABEL_LENGTH = 60
export const PROVIDER_NOTES_LENGTH = 300
export const MOST_CONTEXT_TOKENS = 100_000_000
export const MOST_OUTPUT_TOKENS = 10_000_000
