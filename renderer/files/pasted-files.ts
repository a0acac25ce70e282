/** Office programs add a picture of whatever is copied: where there are words, those are meant. */
export function pastedFiles({ clipboardData }: ClipboardEvent) {
  return hasWords(clipboardData?.getData('text/html')) ? [] : [...(clipboardData?.files ?? [])]
}

export const hasWords = (html = '') =>
  html !== '' && new DOMParser().parseFromString(html, 'text/html').body.textContent.trim() !== ''
