import { failure } from '#contracts/errors'
import { isThere, isCommand, isInChat, loseField, place, setPlace, textFieldOf } from './user-place.ts'

// Agents, results that arrive and pasted nodes change what the page shows while somebody writes in it. Whoever was typing
// goes on typing. Where their field has to go, their keys go nowhere until they press something.

/** In which field the user last wrote, and when. */
let latest: { field?: HTMLElement; at: number } = { at: -Infinity }
/** How much is being done just now that the user hasn't asked for at the keyboard. */
let others = 0
/** The user's last key, for as long as what it opens may take the focus. */
let leading: Event | undefined

/** Who has written nothing for so long keeps no agent waiting: it may work on through the night. */
const PAUSE_MS = 30_000

export const areOthersAtWork = () => others > 0

/**
 * Whether the user writes somewhere in this element, or in what is open over it, such as an enlarged prompt; but not
 * in a list of the chat. Who is in another window has left their field.
 */
const isWritingIn = (element: Element | null | undefined) =>
  document.hasFocus() &&
  place.field !== undefined &&
  place.field === textFieldOf(document.activeElement) &&
  (element?.contains(place.field) === true ||
    (isThere(element ?? undefined) && !place.field.closest('#root') && !isInChat()))

export const isWriting = () => place.field !== undefined && isWritingIn(document.body)

export const inUsersHands = () => failure('画布正在进行手动操作，请结束拖动或编辑后重试', 409)

/** Whether somebody is in the middle of writing there. Who has only clicked into a finished text isn't. */
export function isBusyIn(element: Element | null) {
  const isLatest = latest.field === place.field && performance.now() - latest.at <= PAUSE_MS
  return isWritingIn(element) && isLatest && !isEmpty(place.field!)
}

/** Refuses an agent what would take words or keys from whoever writes there, and can wait until they pause. */
export function assertNobodyWrites(element: Element | null = document.body) {
  if (isBusyIn(element)) throw inUsersHands()
}

/** What was written there has been sent, or nothing has been yet. */
const isEmpty = (element: HTMLElement) =>
  !(
    element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement
      ? element.value
      : element.textContent
  ).trim()

/** For what needs the selection itself: closes the field of someone who has paused there. */
export function closeField(element: Element | null) {
  assertNobodyWrites(element)
  if (isWritingIn(element)) loseField()
}

/** Runs what others than the typist want. Until it has ended, no other element takes the focus from their field. */
export async function besideTypist<Result>(work: () => Promise<Result>) {
  others++
  try {
    return await work()
  } finally {
    requestAnimationFrame(() => others--) // what it has opened is shown, and asks for the focus
  }
}

/** Runs what the typist's own keys ask for. Who takes away the field in which they were has left it. */
export async function byTypist(work: () => Promise<void>) {
  const own = place.field?.isConnected ? place.field : undefined
  await work()
  if (own && own === place.field && !own.isConnected) leaveField()
}

/** For what changes the selection, which would close the field. */
export const isLeftAlone = (element: Element | null | undefined) => others > 0 && isWritingIn(element)

const leaveField = () => setPlace({ ...place, field: undefined })

/** Keys such as arrows lead to another field at once, or not at all. What a shortcut opens may have to be loaded first. */
function letLead(event: KeyboardEvent) {
  const isText = event.key.length === 1 || /^(Backspace|Delete|Process|Dead)$/.test(event.key)
  const leads = isCommand(event)
  leading = isText && !leads ? undefined : event
  if (!leads) setTimeout(() => leading === event && (leading = undefined))
}

function keepFocus({ target }: FocusEvent) {
  const taker = target as HTMLElement
  const { field } = place
  if (!field || taker === field) return
  if (!others || leading) leaveField()
  else if (field !== document.body && isThere(field) && !field.matches(':disabled'))
    field.focus({ preventScroll: true })
  else taker.blur() // an editor that is still being loaded asks for the focus only if its place has it
}

const noteWriting = ({ target }: Event) =>
  void (latest = { field: textFieldOf(target as Element), at: performance.now() })

if (globalThis.document) {
  addEventListener('keydown', letLead, { capture: true })
  addEventListener('input', noteWriting, { capture: true })
  addEventListener('focusin', keepFocus, { capture: true })
}
