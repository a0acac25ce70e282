/** Some systems send the Enter that has just finished a word once more. */
const AFTER_WORD = 50
/** Whoever saw one pressed has to see it released. */
const MODIFIERS = ['Shift', 'Control', 'Alt', 'Meta']

/**
 * While a word is being composed, keys choose its signs or take them back. They belong to the input method: nothing in
 * the page hears of them, so that no Escape closes a dialog, and no Enter sends half a word.
 */
export function leaveKeysToInputMethods() {
  let finishedAt = -Infinity
  window.addEventListener('compositionend', ({ timeStamp }) => (finishedAt = timeStamp), { capture: true })

  function onKey(event: KeyboardEvent) {
    const { type, key, isComposing, keyCode, timeStamp } = event
    const repeats = type === 'keydown' && key === 'Enter' && timeStamp - finishedAt < AFTER_WORD
    if (repeats) event.preventDefault()
    // 229 stands in the key that begins a word
    const isOthers = repeats || isComposing || keyCode === 229
    if (isOthers && !(type === 'keyup' && MODIFIERS.includes(key))) event.stopImmediatePropagation()
  }
  for (const type of ['keydown', 'keyup'] as const) window.addEventListener(type, onKey, { capture: true })
}
