import {
  LONGEST_SHOT_SECONDS,
  storyboardDefaultSettings,
  storyboardShotLimit,
  storyboardTextFields,
  storyboardTextLimit,
  type StoryboardColumn,
  type StoryboardDocument,
  type StoryboardShot,
} from './storyboard-document.ts'
import { storyboardError } from './storyboard-errors.ts'

/** Without `before`, at the end. */
export type StoryboardOperation =
  | { op: 'insert'; shot: Partial<StoryboardShot>; before?: string }
  | { op: 'update'; id: string; changes: Partial<StoryboardShot> }
  | { op: 'move'; id: string; before?: string }
  | { op: 'delete'; id: string }

/** The shots after all the operations, or a failure. Those that weren't touched stay the same objects. */
export function applyStoryboardChanges(
  board: StoryboardDocument,
  operations: readonly StoryboardOperation[],
) {
  const shots = [...board.shots]
  const { duration } = board.settings
  const placeOf = (id?: string) => {
    const index = id === undefined ? shots.length : shots.findIndex(shot => shot.id === id)
    if (index < 0) throw storyboardError('changed')
    return index
  }
  for (const operation of operations) {
    if (operation.op === 'insert') {
      shots.splice(placeOf(operation.before), 0, normalizeStoryboardShot(operation.shot, duration))
      continue
    }
    const { op, id } = operation
    const index = placeOf(id)
    if (op === 'update')
      shots[index] = normalizeStoryboardShot({ ...shots[index], ...operation.changes, id }, duration)
    else if (op === 'delete') shots.splice(index, 1)
    else if (operation.before !== id) {
      const [moved] = shots.splice(index, 1)
      shots.splice(placeOf(operation.before), 0, moved!)
    }
  }
  validateStoryboardShots(shots, board.columns)
  return shots
}

export function normalizeStoryboardShot(
  shot: Partial<StoryboardShot>,
  usualDuration = storyboardDefaultSettings.duration,
) {
  const texts = storyboardTextFields.map(
    field => [field, typeof shot[field] === 'string' ? shot[field] : ''] as const,
  )
  if (texts.some(([, text]) => text.length > storyboardTextLimit)) throw storyboardError('textLimit')
  const { id, durationSeconds = usualDuration, references = [], custom = {} } = shot
  // ids are keys of plain records
  if (id && id in Object.prototype) throw storyboardError('duplicate')
  if (!Number.isFinite(durationSeconds) || durationSeconds <= 0 || durationSeconds > LONGEST_SHOT_SECONDS)
    throw storyboardError('duration')
  return {
    id: id || crypto.randomUUID(),
    ...Object.fromEntries(texts),
    durationSeconds,
    references,
    custom,
  } as StoryboardShot
}

export function validateStoryboardShots(
  shots: readonly StoryboardShot[],
  columns: readonly StoryboardColumn[] = [],
) {
  if (shots.length > storyboardShotLimit) throw storyboardError('shotLimit')
  if (new Set(shots.map(({ id }) => id)).size < shots.length) throw storyboardError('duplicate')
  const byId = new Map(columns.map(column => [column.id, column]))
  for (const { custom } of shots)
    if (!Object.entries(custom).every(([id, value]) => fits(value, byId.get(id))))
      throw storyboardError('columnValue')
}

function fits(value: unknown, column?: StoryboardColumn) {
  if (column?.type === 'number') return Number.isFinite(value)
  if (!column || typeof value !== 'string' || value.length > storyboardTextLimit) return false
  return column.type === 'text' || column.options.includes(value)
}
