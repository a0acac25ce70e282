/** Something that the user does, and the text field that has the focus by then. */
export type Sign<Field> = {
  type: 'pointerdown' | 'pointerup' | 'keydown' | 'keyup' | 'input'
  key?: string
  field?: Field
  /** In a field of one line, Enter is its end. */
  ofOneLine?: boolean
}

/** The field in which the user writes, also once somebody has taken it away; none when they have left it themselves. */
export function fieldAfter<Field>(
  before: Field | undefined,
  { type, key, field, ofOneLine }: Sign<Field>,
): Field | undefined {
  if (type === 'pointerdown' || key === 'Escape') return type === 'keyup' ? field : undefined
  if (!field) return before
  // where it only begins a line, the field is still there when the key comes up
  const leaves = key === 'Tab' || (key === 'Enter' && (ofOneLine || type === 'keydown'))
  return leaves ? undefined : field
}
