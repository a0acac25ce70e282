/**
 * A double click marks the word under it, a press with Shift all up to there. Where there is no text, the browser goes
 * to the nearest, however far away: labels around the canvas, say, and Ctrl+C would copy these in place of nodes.
 */
export function markOnlyPressedTexts() {
  let takesMore = false
  window.addEventListener('mousedown', ({ detail, shiftKey }) => (takesMore = detail > 1 || shiftKey), {
    capture: true,
  })
  window.addEventListener('mouseup', () => (takesMore = false), { capture: true })
  document.addEventListener('selectstart', event => {
    const { target } = event
    if (!takesMore || !(target instanceof HTMLElement) || target.isContentEditable || hasText(target)) return
    event.preventDefault()
    getSelection()?.removeAllRanges()
  })
}

const hasText = ({ childNodes }: HTMLElement) =>
  [...childNodes].some(child => child instanceof Text && child.data.trim())
