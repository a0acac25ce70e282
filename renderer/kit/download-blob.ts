/** Hands the user a file that the page has made. */
export function downloadBlob(content: Blob, name: string) {
  const address = URL.createObjectURL(content)
  Object.assign(document.createElement('a'), { href: address, download: name }).click()
  setTimeout(() => URL.revokeObjectURL(address), 2000) // the download has begun by then
}
