const VERSION_4 = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/

/** The id in its one spelling; empty for what is no version-4 UUID. */
export function gallerySessionId(value: unknown) {
  const id = typeof value === 'string' ? value.trim().toLowerCase() : ''
  return VERSION_4.test(id) ? id : ''
}
