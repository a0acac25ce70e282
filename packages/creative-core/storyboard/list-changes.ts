import { findKnownShots, wordsOf } from './known-shots.ts'
import { matchStoryboardAssets, type MediaIndex } from './storyboard-assets.ts'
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
import type { StoryboardReading } from './storyboard-import.ts'

/** What a text that was read changes in a board. A screenplay leaves the shots alone, whatever the mode. */
export function withImport(
  board: StoryboardDocument,
  { screenplay, ...list }: StoryboardReading,
  mode: MergeMode,
  media: MediaIndex,
): StoryboardChange {
  if (screenplay) return { screenplay }
  return mode === 'append' ? appended(board, list) : corrected(board, list, media)
}

type List = Omit<StoryboardReading, 'screenplay'>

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
function corrected(board: StoryboardDocument, { shots, columns, untimed }: List, media: MediaIndex) {
  const isOwn = ({ id }: StoryboardColumn) => !id.startsWith('column:') && !columns.some(one => one.id === id)
  const own = board.columns.filter(isOwn)
  const kept = storyboardTextFields.filter(field => !board.listed.includes(field))
  return {
    shots: withKnownShots(board.shots, shots, { media, untimed, kept, columns: own }),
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
  /** The ids of new shots whose length isn't said. */
  untimed?: readonly string[]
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
  { media, untimed = [], kept = [], columns = [], isNew = () => true }: Unsaid,
) {
  const written = shots.filter(isNew)
  const others = new Set(shots.filter(shot => !isNew(shot)).map(({ id }) => id))
  const { known, isSameFilm } = findKnownShots(
    earlier.filter(({ id }) => !others.has(id)),
    written,
  )
  const said = fieldsOf(written)
  const unsaid = [...new Set([...refined, ...kept])].filter(field => !said.includes(field))
  const saysCast = written.some(({ references }) => references.length)
  const castOf = castFinder(isSameFilm ? earlier : [], media, said.includes('assets'))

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
      durationSeconds: untimed.includes(shot.id) ? was.durationSeconds : shot.durationSeconds,
      references,
      custom: { ...Object.fromEntries(own.map(({ id }) => [id, was.custom[id]!])), ...shot.custom },
    }
  })
}

/** A shot, and whether somebody has edited the prompts in its nodes, where that is known. */
type PromptedShot = StoryboardShot &
  Partial<Record<'finalImagePrompt' | 'finalVideoPrompt', { edited: boolean } | null>>

/** The shots that show something else by now, but have a prompt that was typed for what they showed before. */
export function shotsWithOldPrompts<Shot extends PromptedShot>(
  before: StoryboardDocument,
  { shots }: { shots: readonly Shot[] },
) {
  const known = new Map(before.shots.map(shot => [shot.id, shot]))
  // another full stop makes no other picture
  const shown = ({ description }: StoryboardShot) => [...wordsOf(description)].join(' ')
  return shots.filter(shot => {
    const was = known.get(shot.id)
    if (!was?.description.trim()) return false
    const isKept = (field: 'imagePrompt' | 'videoPrompt') => shot[field].trim() && shot[field] === was[field]
    const isTyped = shot.finalImagePrompt?.edited || shot.finalVideoPrompt?.edited
    return (isTyped || isKept('imagePrompt') || isKept('videoPrompt')) && shown(shot) !== shown(was)
  })
}

/**
 * Who and what is in a shot whose list has no references: what was, and whom the words name by now, also in the place of
 * somebody. A list that has asset tags says who has left.
 */
function castFinder(earlier: readonly StoryboardShot[], media: MediaIndex, saysAssets: boolean) {
  const isIn = (references: readonly StoryboardReference[], { nodeId, handle }: StoryboardReference) =>
    references.some(other => other.nodeId === nodeId && other.handle === handle)
  const all = distinctReferences(earlier.flatMap(({ references }) => references))
  // what also stood in shots without it, as "Rose petals" may, is no name
  const known = all.filter(reference => {
    const naming = earlier.filter(({ description }) => media.isNamed(reference, description))
    return naming.length > 0 && naming.every(({ references }) => isIn(references, reference))
  })
  const namedIn = ({ description }: StoryboardShot) =>
    known.filter(reference => media.isNamed(reference, description))
  const taggedIn = ({ assets }: StoryboardShot) => {
    const { matches } = matchStoryboardAssets(assets, media)
    return all.filter(reference => isIn(matches, reference))
  }
  /** Whom the same words name in somebody's place by now, also if no shot has had them. */
  const standInsFor = (reference: StoryboardReference, was: string, now: string) => {
    const parts = was.split(media.nameOf(reference))
    const length = (now.length - parts.join('').length) / (parts.length - 1)
    const name = now.slice(parts[0]!.length, parts[0]!.length + length)
    const found = parts.join(name) === now ? media.named(name) : []
    return found.map(({ nodeId, handle }) => ({ nodeId, handle, role: reference.role }))
  }

  return (shot: StoryboardShot, was?: StoryboardShot) => {
    const areTagged = saysAssets && [shot, was ?? shot].every(({ assets }) => assets.trim())
    const toldIn = areTagged ? taggedIn : namedIn
    const [before, now] = [was ? toldIn(was) : [], toldIn(shot)]
    const named = now.filter(reference => !isIn(before, reference))
    const leaving = areTagged || named.length ? [] : before.filter(reference => !isIn(now, reference))
    const added = [
      ...named,
      ...leaving.flatMap(each => standInsFor(each, was!.description, shot.description)),
    ]
    const isGone = (reference: StoryboardReference) =>
      isIn(before, reference) &&
      !isIn(now, reference) &&
      (areTagged || added.some(({ role }) => role === reference.role))
    return distinctReferences([...(was?.references ?? []).filter(each => !isGone(each)), ...added])
  }
}
