import {
  storyboardColumnLimit,
  storyboardFields,
  type StoryboardColumn,
  type StoryboardDocument,
  type StoryboardReference,
  type StoryboardSettings,
  type StoryboardShot,
} from './storyboard-document.ts'
import { storyboardError } from './storyboard-errors.ts'
import { applyStoryboardChanges } from './storyboard-shots.ts'

/** The parts of a board that an edit replaces. */
export type StoryboardChange = Partial<StoryboardDocument>
export type MergeMode = 'append' | 'replace'
export type SettingsChange = Partial<
  StoryboardSettings & Pick<StoryboardDocument, 'title' | 'episode' | 'screenplay'>
>
export type ColumnLayout = Pick<StoryboardDocument, 'columns' | 'fieldOrder' | 'hiddenFields'>

export function withSettings(board: StoryboardDocument, change: SettingsChange): StoryboardChange {
  const { title = board.title, episode = board.episode, screenplay = board.screenplay, ...settings } = change
  return { title, episode, screenplay, settings: { ...board.settings, ...settings } }
}

/** Values of columns that go leave with them. */
export function withColumns(
  board: StoryboardDocument,
  { columns, fieldOrder, hiddenFields }: ColumnLayout,
): StoryboardChange {
  const known = new Set<string>([...storyboardFields, ...columns.map(({ id }) => id)])
  const isUsable = ({ label, type, options }: StoryboardColumn) =>
    label.trim() && (type !== 'option' || options.length)
  const repeats = known.size < storyboardFields.length + columns.length
  if (columns.length > storyboardColumnLimit || repeats || !columns.every(isUsable))
    throw storyboardError('columnValue')
  const knownOf = (ids: string[]) => [...new Set(ids)].filter(id => known.has(id))
  const shots = board.shots.map(shot => {
    const kept = Object.entries(shot.custom).filter(([id]) => known.has(id))
    return kept.length === Object.keys(shot.custom).length
      ? shot
      : { ...shot, custom: Object.fromEntries(kept) }
  })
  return { columns, fieldOrder: knownOf(fieldOrder), hiddenFields: knownOf(hiddenFields), shots }
}

/** Gives each of the shots, or all, the references that `of` names for it. */
export function withShotReferences(
  board: StoryboardDocument,
  shotIds: readonly string[] | undefined,
  of: (shot: StoryboardShot) => StoryboardReference[],
): StoryboardChange {
  const updates = shotsOf(board, shotIds).map(shot => ({
    op: 'update' as const,
    id: shot.id,
    changes: { references: distinctReferences(of(shot)) },
  }))
  return { shots: applyStoryboardChanges(board, updates) }
}

/** In the order of the table; all of them where none are named. */
export function shotsOf({ shots }: StoryboardDocument, ids?: readonly string[]) {
  const wanted = new Set(ids)
  const found = ids ? shots.filter(({ id }) => wanted.has(id)) : shots
  if (found.length < wanted.size) throw storyboardError('changed')
  return found
}

/** Each output once: where it came first, as it came last. */
export const distinctReferences = <Reference extends Pick<StoryboardReference, 'nodeId' | 'handle'>>(
  references: readonly Reference[],
) => [
  ...new Map(
    references.map(reference => [JSON.stringify([reference.nodeId, reference.handle]), reference]),
  ).values(),
]
