import { isModalOpen } from '#renderer/kit'
import { pasteAhead, typeAhead, typeInto, type TypedAhead } from '#renderer/markdown'
import { hasSteppedTo, place, setPlace, textFieldOf } from './user-place.ts'

/** What has been typed for fields that haven't come yet, by where they will be. */
const typed = new Map<string, TypedAhead>()

/**
 * The user has opened a field that may still have to be loaded, in what `where` selects. All that they type and paste
 * until it has the focus is written there then, unless they turn to something else.
 */
export function awaitField(where: string) {
  if (textFieldOf(document.activeElement)?.closest(where)) return
  setPlace({ awaited: where })
  leaveFocus()
  requestAnimationFrame(leaveFocus) // a menu has given it back as it closed
}

/** What they have pressed would take some of the keys. */
function leaveFocus() {
  const focused = document.activeElement
  if (place.awaited && focused instanceof HTMLElement && !focused.closest(place.awaited)) focused.blur()
}

export const isFieldAwaited = (where: string) =>
  place.awaited === where && isFree(document.activeElement, where)

/** Who has gone elsewhere by keyboard goes on there. */
const isFree = (focused: EventTarget | null, where: string) =>
  focused === document.body ||
  !hasSteppedTo ||
  (focused instanceof Element && !textFieldOf(focused) && focused.closest(where) !== null)

export const hasTyped = (where: string) => (typed.get(where)?.length ?? 0) > 0

/** For a field that doesn't come, or not to whom it was meant for: gives what was typed for it, once. */
export function takeTyped(where: string): TypedAhead {
  const taken = typed.get(where) ?? []
  typed.delete(where)
  if (place.awaited === where) setPlace({ ...place, awaited: undefined })
  return taken
}

/** Who has a question to answer does that first. */
const isMeant = ({ target }: Event) =>
  place.awaited !== undefined &&
  isFree(target, place.awaited) &&
  (!isModalOpen() || (target as Element).closest(place.awaited) !== null)

function take<Given extends Event>(add: (typed: TypedAhead, event: Given) => TypedAhead) {
  return (event: Given) => {
    if (!isMeant(event)) return
    const where = place.awaited!
    typed.set(where, add(typed.get(where) ?? [], event))
  }
}

function deliver({ target }: FocusEvent) {
  const field = textFieldOf(target as Element)
  const where = field && [...typed.keys(), place.awaited].find(where => where && field.closest(where))
  if (!field || !where) return
  const written = takeTyped(where)
  if (written.length) queueMicrotask(() => typeInto(field, written)) // once it has put its caret
}

if (globalThis.document) {
  addEventListener('keydown', take(typeAhead), { capture: true })
  addEventListener('focusin', deliver, { capture: true })
  document.addEventListener('paste', take(pasteAhead)) // copied nodes have been taken by then
}
