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
    if (!takesMore || !(target instanceof Element) || hasText(target)) return
    if (target instanceof HTMLElement && target.isContentEditable) return
    event.preventDefault()
    getSelection()?.removeAllRanges()
  })
}

/** A press behind the end of a line is on its paragraph, which may hold the words in parts. */
const hasText = ({ childNodes }: Element): boolean =>
  [...childNodes].some(child =>
    child instanceof Element
      ? getComputedStyle(child).display === 'inline' && hasText(child)
      : child instanceof Text && child.data.trim(),
  )
