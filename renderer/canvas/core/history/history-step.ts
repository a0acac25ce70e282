import type { CanvasEdge, CanvasNode } from '#creative-core/canvas-document'
import type { CanvasLook } from '#renderer/canvas/core/graph/canvas-records'
import { sameRecords, toRecord, type StoredRecord } from '#renderer/canvas/core/graph/stored-records'
import { undoneFields } from '#renderer/canvas/core/node/node-fields'
import { sameMedia } from './media-steps.ts'
import { undoneBoard } from './storyboard-steps.ts'

/** A state to go back to. It shares its records with the other steps and with saving, so it costs next to nothing. */
export type HistoryStep = CanvasLook & AsideState & { aside?: Aside }

/**
 * What a step changed besides the graph, such as a text. The step holds what isn't shown: undo and redo alike exchange
 * the two, so neither can lose what somebody has written since.
 */
export type Aside = () => void | Promise<void>

/** What history has to know of a step that goes on for a while. */
export type AsideState = {
  /** Where it is; without the node it is nowhere. */
  nodeId?: string
  /** The user is still at it. */
  isGrowing?: () => boolean
  /** It can't be undone now. */
  isLocked?: () => boolean
  /** Undo and redo take the step before it as well: both were done at once. */
  isRest?: boolean
  /** Agents have made it, and nobody else: they may undo it. */
  isOthers?: boolean
  /** Another picture, film or sound has come into its node. */
  isResult?: boolean
  /** Somebody has written since where it would take away their words. */
  isWritten?: () => boolean
}

/** Who undoes or redoes. */
export type Hand = 'user' | 'agent'

/** Who has written nothing for so long is no longer at it, though the caret may still be there. */
export const WRITING_PAUSE_MS = 5 * 60_000

/** Whether undo sees no difference between two steps, or none but other pictures, films and sounds. */
export const sameStep = (one: HistoryStep, other: HistoryStep, same = sameNode) =>
  sameRecords(one.nodes, other.nodes, same) && sameRecords(one.edges, other.edges, sameStructure)

export const sameNode = (one: StoredRecord, other: StoredRecord | undefined) =>
  sameStructure(one, other) && sameMedia(one, other)

export const sameStructure = (one: StoredRecord, other: StoredRecord | undefined) =>
  one.text === other?.text || (other !== undefined && structureOf(one).text === structureOf(other).text)

const structures = new WeakMap<StoredRecord, StoredRecord>()

/** What undo sees of a record; worked out only for those that have changed. */
export function structureOf<T extends CanvasNode | CanvasEdge>(record: StoredRecord<T>) {
  const structure = structures.get(record) ?? toRecord({ ...record.value, data: undoneOf(record.value) })
  structures.set(record, structure)
  return structure as StoredRecord<T>
}

function undoneOf(record: CanvasNode | CanvasEdge) {
  if (!('position' in record)) return {}
  const { type, data = {} } = record as CanvasNode
  const fields = undoneFields(type).filter(field => field !== 'rating' || isRating(data.rating))
  return Object.fromEntries(fields.map(field => [field, undoneValue(field, data[field])]))
}

export const undoneValue = (field: string, value: unknown) =>
  field === 'storyboard' ? undoneBoard(value) : value

const isRating = (value: unknown) =>
  Number.isInteger(value) && (value as number) >= 1 && (value as number) <= 5
