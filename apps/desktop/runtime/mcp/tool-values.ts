/*
 * Shapes what passes between agents and the tools. One recursive clipper, used with two sets of
 * bounds, cuts long values, and small helpers turn loose arguments into whole numbers and pages.
 * The task summary builds on the clipper and passes on chosen fields only.
 */
import { userFacingError } from '#contracts/error-copy/user-facing-error'
import { failure } from '#contracts/errors'
import { isRecord, type JsonRecord } from '#contracts/json'
import { nodeOf } from '#contracts/workspace/project-layout'
import { CUT_MARK } from './tool-texts.ts'

/**
 * Bounds hold for each string, array or record on its own, not for the value as a whole; depth
 * counts the levels of nesting.
 */
type Bounds = { characters: number; mark: string; items: number; keys: number; depth: number }

export const missingPath = () =>
  failure('缺少 path：请传入工作区内的相对路径；用 workspaceFiles 的 list 动作查看可用路径')

export const clipForAgent = (value: unknown) =>
  clip(value, { characters: 500, mark: '…', items: 20, keys: 30, depth: 3 })
/**
 * Infinity minus 1 is still Infinity, so node data is never cut by depth, only by length and
 * count.
 */
export const clipNodeData = (value: unknown) =>
  clip(value, { characters: 24_000, mark: CUT_MARK, items: 200, keys: 160, depth: Infinity })

/**
 * With depth 3, {a:{b:{c:{d:1}}}} keeps a, b and c, but the record under c is reached at depth 0
 * and becomes undefined. Arrays use up a level too, while strings and numbers survive at any
 * depth.
 */
function clip(value: unknown, bounds: Bounds): unknown {
  const { characters, mark, items, keys, depth } = bounds
  const inner = (member: unknown) => clip(member, { ...bounds, depth: depth - 1 })
  if (typeof value === 'string') return value.length > characters ? value.slice(0, characters) + mark : value
  if (Array.isArray(value)) return value.slice(0, items).map(inner)
  if (!isRecord(value)) return value
  if (depth <= 0) return undefined
  return Object.fromEntries(
    Object.entries(value)
      .slice(0, keys)
      .map(([key, member]) => [key, inner(member)]),
  )
}

/**
 * Zero and anything that isn't a number fall back to the usual value; the rest is rounded down and
 * clamped. With 50, 1 and 200, an input of 0 gives 50, -3 gives 1 and 2.9 gives 2.
 */
export const wholeNumber = (value: unknown, usual: number, least: number, most = Infinity) =>
  Math.min(most, Math.max(least, Math.floor(Number(value)) || usual))

/**
 * With 120 items, offset 100 and no limit, end is 150: 20 items are returned and hasMore is false.
 */
export function pageOf<Item>(all: Item[], args: JsonRecord) {
  const offset = wholeNumber(args.offset, 0, 0)
  const end = offset + wholeNumber(args.limit, 50, 1, 200)
  return { items: all.slice(offset, end), total: all.length, offset, hasMore: end < all.length }
}

/**
 * These fields are copied unchanged. Another task field reaches agents only if it is added here or
 * to the summary below.
 */
const KEPT = [
  'kind',
  'status',
  'model',
  'progress',
  'duration',
  'points',
  'reservedPoints',
  'chargedPoints',
  'submissionUncertain',
]

/** What an agent is told of a generation. A vendor's own error text is never among it. */
export function agentTaskSummary(task: JsonRecord) {
  const member = (record: unknown, key: string) => (isRecord(record) ? record[key] : undefined)
  // Returns a list of one or none, so flatMap drops images without a stored path and [0] gives
  // undefined for such a video.
  const saved = (media: unknown) =>
    isRecord(media) && typeof media.path === 'string'
      ? [{ path: media.path, mime: media.mime, id: media.id }]
      : []
  const summary = {
    requestId: String(task.requestId ?? task.id),
    ...Object.fromEntries(KEPT.map(key => [key, task[key]])),
    modelLabel: task.modelLabel || undefined,
    submissionPhase: task.submissionPhase || undefined,
    prompt: typeof task.prompt === 'string' ? clipForAgent(task.prompt) : undefined,
    createdAt: task.created_at ?? task.createdAt,
    startedAt: task.startedAt ?? task.started_at,
    nodeId: nodeOf(`${task.directory}/`),
    images: Array.isArray(task.images) ? task.images.flatMap(saved) : undefined,
    video: saved(task.video)[0],
    deliveryStatus: member(task.delivery, 'status'),
    error: task.error ? clipForAgent(userFacingError(task.error)) : undefined,
    errorSummary: clipForAgent(member(task.errorExplanation, 'summary')),
  }
  // Only null and undefined are dropped; a progress of 0 or a false flag stays.
  return Object.fromEntries(
    Object.entries(summary).filter(([, value]) => value !== null && value !== undefined),
  )
}
