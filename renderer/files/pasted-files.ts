/** Office programs add a picture of whatever is copied: where there are words, those are meant. */
export function pastedFiles({ clipboardData }: ClipboardEvent) {
  const html = clipboardData?.getData('text/html')
  const words = html && new DOMParser().parseFromString(html, 'text/html').body.textContent.trim()
  return words ? [] : [...(clipboardData?.files ?? [])]
}
