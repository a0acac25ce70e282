import type { Node as EditorNode } from '@tiptap/pm/model'

/** As items are counted: where all have one number, as in "1. 1. 1.", counting is left to the reader. */
export const countItems = (written: readonly number[]) =>
  written.every(number => number === written[0]) ? written.map((first, index) => first + index) : written

/** The numbers that the items of a list show; none for bullets. An item tells its own where it isn't the next. */
export function numbersOf({ attrs, children }: EditorNode) {
  if (typeof attrs.start !== 'number') return []
  let last = attrs.start - 1
  return countItems(children.map(item => (last = item.attrs.value ?? last + 1)))
}
