/** Something that the user does, and the text field that has the focus by then. */
export type Sign<Field> = {
  type: 'pointerdown' | 'pointerup' | 'keydown' | 'keyup' | 'input'
  key?: string
  field?: Field
  /** In a field of one line, Enter is its end. */
  ofOneLine?: boolean
  /** A shortcut, such as that of a search, may lead elsewhere. */
  isCommand?: boolean
}

/** The field in which the user writes, also once somebody has taken it away; none when they have left it themselves. */
export function fieldAfter<Field>(
  before: Field | undefined,
  { type, key, field, ofOneLine, isCommand }: Sign<Field>,
): Field | undefined {
  if (type === 'pointerdown' || key === 'Escape') return type === 'keyup' ? field : undefined
  if (!field) return before
  // where it only begins a line or marks a word, the field is still there when the key comes up
  const mayLeave = key === 'Enter' || isCommand
  const leaves = key === 'Tab' || (key === 'Enter' && ofOneLine) || (mayLeave && type === 'keydown')
  return leaves ? undefined : field
}
