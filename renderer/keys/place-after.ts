/** Where the user is: whose their next key is follows from it. */
export type Place<Thing> = {
  /** The text field in which they write, also once somebody has taken it away; none when they have left it themselves. */
  field?: Thing
  /** The panel in which they last pressed something, or to which they went by keyboard. It may have closed since. */
  panel?: Thing
  /** They have opened a field that is still to come: a selector of what it will be in. */
  awaited?: string
}

/** Something that the user does, and where they are by then. */
export type Sign<Thing> = {
  type: 'pointerdown' | 'pointerup' | 'mousedown' | 'drop' | 'keydown' | 'keyup' | 'input' | 'focusin'
  key?: string
  /** The text field that has the focus. */
  field?: Thing
  /** In a field of one line, Enter is its end. */
  ofOneLine?: boolean
  /** A shortcut, such as that of a search, may lead elsewhere. */
  isCommand?: boolean
  /** The panel that they press or go to: null outside of all panels. Absent where the sign says nothing of it. */
  panel?: Thing | null
  /** They press something that has nothing to do with the field that is to come. */
  turnsAway?: boolean
}

export const placeAfter = <Thing>(before: Place<Thing>, sign: Sign<Thing>): Place<Thing> => {
  const leaves = sign.key === 'Escape'
  return {
    field: fieldAfter(before.field, sign),
    panel: leaves ? undefined : sign.panel === undefined ? before.panel : (sign.panel ?? undefined),
    awaited: leaves || sign.turnsAway ? undefined : before.awaited,
  }
}

function fieldAfter<Thing>(
  before: Thing | undefined,
  { type, key, field, ofOneLine, isCommand }: Sign<Thing>,
): Thing | undefined {
  if (type === 'focusin' || type === 'mousedown' || type === 'drop') return before
  if (type === 'pointerdown' || key === 'Escape') return type === 'keyup' ? field : undefined
  if (!field) return before
  // where it only begins a line or marks a word, the field is still there when the key comes up
  const mayLeave = key === 'Enter' || isCommand
  const leaves = key === 'Tab' || (key === 'Enter' && ofOneLine) || (mayLeave && type === 'keydown')
  return leaves ? undefined : field
}
