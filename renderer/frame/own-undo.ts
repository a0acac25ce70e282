/**
 * The browser keeps one list of what was written in all fields of the page, hidden ones as well: undo in one would take
 * words out of another, unseen. What is next in the list but stands elsewhere stays.
 */
export function keepUndoToItsField() {
  const onUndo = (event: InputEvent) => {
    if (!/^history/.test(event.inputType) || (event.target as Node).contains(document.activeElement)) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  window.addEventListener('beforeinput', onUndo, { capture: true })
}
