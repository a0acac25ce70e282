/**
 * Reads a blob as a data URL, and rejects with the reader's own error.
 */
export function readDataUrl(file: Blob) {
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const reader = new FileReader()
  reader.onload = () => resolve(reader.result as string)
  reader.onerror = () => reject(reader.error)
  reader.readAsDataURL(file)
  return promise
}
