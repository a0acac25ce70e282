import {
  storyboardFieldLabels,
  storyboardFields,
  type StoryboardColumn,
  type StoryboardDocument,
  type StoryboardField,
  type StoryboardShot,
} from '#creative-core/storyboard/storyboard-document'
import { translateUi } from '#renderer/i18n'

/** A column of the table: a field of every shot, or one of the user's own. */
export type BoardField = StoryboardColumn & { custom: boolean }

const defaultVisibleStoryboardFields = [
  'durationSeconds',
  'shotSize',
  'camera',
  'movement',
  'description',
  'dialogue',
]

/** In the order of the table, the hidden ones too. */
export function boardFields({ columns, fieldOrder }: StoryboardDocument): BoardField[] {
  const place = ({ id }: BoardField) => (fieldOrder.includes(id) ? fieldOrder.indexOf(id) : fieldOrder.length)
  return [
    ...storyboardFields.map(builtInField),
    ...columns.map(column => ({ ...column, custom: true })),
  ].sort((one, other) => place(one) - place(other))
}

export const builtInField = (id: StoryboardField): BoardField => ({
  id,
  label: translateUi(storyboardFieldLabels[id]),
  type: id === 'durationSeconds' ? 'number' : 'text',
  options: [],
  custom: false,
})

/** Until the user has arranged the columns, only the usual ones are shown. */
export const hiddenFieldIds = ({ fieldOrder, hiddenFields }: StoryboardDocument) =>
  fieldOrder.length || hiddenFields.length
    ? hiddenFields
    : storyboardFields.filter(id => !defaultVisibleStoryboardFields.includes(id))

export const cellText = (shot: StoryboardShot, { id, custom }: BoardField) =>
  String(custom ? (Object.hasOwn(shot.custom, id) ? shot.custom[id] : '') : shot[id as StoryboardField])

/** What a text that was entered changes in a shot; nothing where it is the same, or no number where one belongs. */
export function cellChange(
  shot: StoryboardShot,
  field: BoardField,
  text: string,
): Partial<StoryboardShot> | undefined {
  const value = field.type === 'number' ? Number(text) : text
  if (text === cellText(shot, field) || Number.isNaN(value)) return
  if (!field.custom) return { [field.id]: value }
  const { [field.id]: _old, ...others } = shot.custom
  return { custom: text === '' ? others : { ...others, [field.id]: value } }
}
