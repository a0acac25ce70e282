import { findKnownShots } from './known-shots.ts'
import type { MediaIndex } from './storyboard-assets.ts'
import {
  storyboardColumnLimit,
  storyboardTextFields,
  type StoryboardColumn,
  type StoryboardDocument,
  type StoryboardReference,
  type StoryboardShot,
  type StoryboardTextField,
} from './storyboard-document.ts'
import { distinctReferences, type MergeMode, type StoryboardChange } from './storyboard-edits.ts'
import { storyboardError } from './storyboard-errors.ts'
import type { StoryboardImport } from './storyboard-import.ts'

/** The length of a shot whose list says none: nobody writes that. */
export const UNSAID_SECONDS = Number.MIN_VALUE

/** What a text that was read changes in a board. A screenplay leaves the shots alone, whatever the mode. */
export function withImport(
  board: StoryboardDocument,
  { screenplay, shots, columns }: StoryboardImport,
  mode: MergeMode,
  media: MediaIndex,
): StoryboardChange {
  if (screenplay) return { screenplay }
  const change = (mode === 'append' ? appended : corrected)(board, { shots, columns }, media)
  const { duration } = board.settings
  const isUnsaid = ({ durationSeconds }: StoryboardShot) => durationSeconds === UNSAID_SECONDS
  return {
    ...change,
    shots: change.shots.map(shot => (isUnsaid(shot) ? { ...shot, durationSeconds: duration } : shot)),
  }
}

type List = Pick<StoryboardDocument, 'shots' | 'columns'>

function appended(board: StoryboardDocument, { shots, columns }: List) {
  const definition = ({ id, label, type, options }: StoryboardColumn) =>
    JSON.stringify([id, label, type, options])
  const present = new Set(board.columns.map(definition))
  const added = columns.filter(column => !present.has(definition(column)))
  return {
    shots: [...board.shots, ...shots],
    columns: distinctColumns([...board.columns, ...added]),
    listed: [...new Set([...board.listed, ...fieldsOf(shots)])],
  }
}

/** In the place of the list before. What only that has said, such as a narration, was taken out. */
function corrected(board: StoryboardDocument, { shots, columns }: List, media: MediaIndex) {
  const isOwn = ({ id }: StoryboardColumn) => !id.startsWith('column:') && !columns.some(one => one.id === id)
  const own = board.columns.filter(isOwn)
  const kept = storyboardTextFields.filter(field => !board.listed.includes(field))
  return {
    shots: withKnownShots(board.shots, shots, { media, kept, columns: own }),
    columns: distinctColumns([...own, ...columns]),
    listed: fieldsOf(shots),
  }
}

function distinctColumns(columns: StoryboardColumn[]) {
  if (columns.length > storyboardColumnLimit || new Set(columns.map(({ id }) => id)).size < columns.length)
    throw storyboardError('columnValue')
  return columns
}

/** The texts that any of the shots has. */
export const fieldsOf = (shots: readonly StoryboardShot[]) =>
  storyboardTextFields.filter(field => shots.some(shot => shot[field].trim()))

/** Few lists have them, and they are worked on here: they stay even where a list has said them. */
const refined: readonly StoryboardTextField[] = ['imagePrompt', 'videoPrompt', 'assets']

type Unsaid = {
  media: MediaIndex
  /** Texts, and columns of the user's own, that stay where none of the new shots says them. */
  kept?: readonly StoryboardTextField[]
  columns?: readonly StoryboardColumn[]
  /** The others are those that their ids say. */
  isNew?: (shot: StoryboardShot) => boolean
}

/**
 * Shots that are written anew, as in a list that was corrected elsewhere: each that was there before is that one, with
 * its picture and its video, and keeps what the new ones don't say.
 */
export function withKnownShots(
  earlier: readonly StoryboardShot[],
  shots: readonly StoryboardShot[],
  { media, kept = [], columns = [], isNew = () => true }: Unsaid,
) {
  const written = shots.filter(isNew)
  const others = new Set(shots.filter(shot => !isNew(shot)).map(({ id }) => id))
  const known = findKnownShots(
    earlier.filter(({ id }) => !others.has(id)),
    written,
  )
  const said = fieldsOf(written)
  const unsaid = [...new Set([...refined, ...kept])].filter(field => !said.includes(field))
  const saysCast = written.some(({ references }) => references.length)
  const castOf = castFinder(earlier, media, said.includes('assets'))

  return shots.map(shot => {
    if (!isNew(shot)) return shot
    const { was, isPart } = known.get(shot) ?? {}
    const references = saysCast ? shot.references : castOf(shot, was)
    if (!was || isPart) return { ...shot, references }
    // a prompt that only repeats the old words says nothing of the new ones
    const isOld = (field: StoryboardTextField) =>
      refined.includes(field) && was[field] === was.description && was.description !== shot.description
    const texts = unsaid.filter(field => !isOld(field))
    const own = columns.filter(({ id }) => Object.hasOwn(was.custom, id))
    return {
      ...shot,
      ...Object.fromEntries(texts.map(field => [field, was[field]])),
      id: was.id,
      durationSeconds: shot.durationSeconds === UNSAID_SECONDS ? was.durationSeconds : shot.durationSeconds,
      references,
      custom: { ...Object.fromEntries(own.map(({ id }) => [id, was.custom[id]!])), ...shot.custom },
    }
  })
}

/** The shots that show something else by now, but have a prompt that was typed for what they showed before. */
export function shotsWithOldPrompts(before: StoryboardDocument, { shots }: StoryboardDocument) {
  const known = new Map(before.shots.map(shot => [shot.id, shot]))
  return shots.filter(shot => {
    const was = known.get(shot.id)
    const isKept = (field: 'imagePrompt' | 'videoPrompt') =>
      shot[field].trim() && shot[field] === was?.[field]
    return was?.description !== shot.description && (isKept('imagePrompt') || isKept('videoPrompt'))
  })
}

/**
 * Who and what is in a shot whose list has no references: what was, unless the words name others of its kind by now, and
 * what else of this film they name.
 */
function castFinder(earlier: readonly StoryboardShot[], media: MediaIndex, saysAssets: boolean) {
  const all = distinctReferences(earlier.flatMap(({ references }) => references))
  const isSame = (one: StoryboardReference) => (other: StoryboardReference) =>
    one.nodeId === other.nodeId && one.handle === other.handle
  const words = ({ description, assets }: StoryboardShot) =>
    saysAssets ? `${description}\n${assets}` : description
  const namedIn = (shot?: StoryboardShot) =>
    all.filter(reference => shot && media.isNamed(reference, words(shot)))

  return (shot: StoryboardShot, was?: StoryboardShot) => {
    const [before, now] = [namedIn(was), namedIn(shot)]
    const isGone = (reference: StoryboardReference) =>
      before.some(isSame(reference)) &&
      !now.some(isSame(reference)) &&
      now.some(({ role }) => role === reference.role)
    const staying = (was?.references ?? []).filter(reference => !isGone(reference))
    return distinctReferences([...staying, ...now.filter(reference => !before.some(isSame(reference)))])
  }
}
