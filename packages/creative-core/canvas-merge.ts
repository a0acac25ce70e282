import { isRecord, type JsonRecord, recordsOf, sameJson } from '#contracts/json'
import {
  normalizeCanvasDocument,
  persistentCanvas,
  validCanvas,
  type CanvasDocument,
} from './canvas-document.ts'
import { brokenParents } from './canvas-groups.ts'
import { withMissedResults } from './canvas-media-delivery.ts'
import { formerNodes } from './former-nodes.ts'

/** Conflicts name where the versions disagree, such as "nodes.<id>.data.label"; a canvas with any is never stored. */
export type CanvasMerge = { canvas: CanvasDocument; conflicts: string[] }

/**
 * Joins what two writers made of one canvas: `base` is what the saving page started from, `incoming` what it
 * wants to store, `current` what another writer stored meanwhile. The saving page's view wins.
 */
export function mergeCanvasState(base: unknown, incoming: unknown, current: unknown): CanvasMerge {
  if (![base, incoming, current].every(validCanvas)) throw new Error('画布文件格式无效')
  const versions = ofEach({ base, incoming, current }, canvas => persistentCanvas(canvas))
  const conflicts = new Set<string>()
  const others = mergeValue('canvas', ofEach(versions, otherKeys), conflicts) as JsonRecord
  const nodes = mergeItems('nodes', { ...versions, base: withMissedResults(versions) }, conflicts)
  const edges = mergeItems('edges', versions, conflicts)
  const { viewport } = versions.incoming
  const left = formerNodes(nodes, versions.current, versions.incoming)
  const canvas: CanvasDocument = {
    ...others,
    ...left,
    quorvexCanvas: true,
    schemaVersion: 1,
    nodes,
    edges,
    viewport,
  }

  const nodeIds = new Set(nodes.map(node => node.id))
  for (const { id, source, target } of edges)
    if (!nodeIds.has(source) || !nodeIds.has(target)) conflicts.add(`edges.${id}.connection`)
  for (const id of brokenParents(nodes)) conflicts.add(`nodes.${id}.parentNode`)

  // callers keep their versions and go on editing the merged one
  const separate = copy(canvas)
  return { canvas: conflicts.size ? separate : normalizeCanvasDocument(separate), conflicts: [...conflicts] }
}

type Versions<T> = { base: T; incoming: T; current: T }

function ofEach<T, R>({ base, incoming, current }: Versions<T>, read: (version: T) => R): Versions<R> {
  return { base: read(base), incoming: read(incoming), current: read(current) }
}

/** Items that the other writer stored keep their order; new ones of the saving page follow. */
function mergeItems<List extends 'nodes' | 'edges'>(
  list: List,
  canvases: Versions<CanvasDocument>,
  conflicts: Set<string>,
) {
  const items = ofEach(canvases, canvas => new Map(canvas[list].map(item => [item.id, item])))
  const ids = new Set([...items.current.keys(), ...items.incoming.keys()])
  const merged = Array.from(ids, id => {
    const versions = ofEach(items, byId => byId.get(id))
    return mergeValue(`${list}.${id}`, versions, conflicts)
  })
  return merged.filter(item => item !== undefined) as CanvasDocument[List]
}

function mergeValue(path: string, versions: Versions<unknown>, conflicts: Set<string>): unknown {
  const { base, incoming, current } = versions
  if (sameValue(incoming, current) || sameValue(base, current)) return incoming
  if (sameValue(base, incoming)) return current
  // A position is one value: one writer's x beside the other's y is a place that nobody chose.
  if (isRecord(base) && isRecord(incoming) && isRecord(current) && !path.endsWith('.position')) {
    const keys = new Set([base, incoming, current].flatMap(Object.keys))
    const entries = [...keys].map(key => {
      const values = ofEach({ base, incoming, current }, record => ownValue(record, key))
      return [key, mergeValue(`${path}.${key}`, values, conflicts)]
    })
    return Object.fromEntries(entries.filter(([, value]) => value !== undefined))
  }
  const parts = path.endsWith('.segmentRemakeRun.parts') && withDelivered(versions)
  if (parts) return parts
  conflicts.add(path)
  return incoming
}

/**
 * The saving page's parts of a remake, where the other writer has only brought results that they wait for. The page may
 * have noted meanwhile why it no longer waits.
 */
function withDelivered(versions: Versions<unknown>) {
  const { base, incoming, current } = ofEach(versions, recordsOf)
  const resultOf = ({ id, taskRequestId }: JsonRecord, stored: JsonRecord) =>
    taskRequestId && id === stored.id && taskRequestId === stored.completedRequestId ? stored : undefined
  const merged = incoming.map((part, at) => {
    const stored = current[at] ?? {}
    return resultOf(part, stored) ?? (sameValue(base[at], stored) ? part : undefined)
  })
  return incoming.length === current.length && merged.every(part => part) ? merged : undefined
}

function ownValue(record: JsonRecord, key: string) {
  return Object.hasOwn(record, key) ? record[key] : undefined
}

/** As `sameJson`, but it ends at the first difference: that counts in a large canvas. */
function sameValue(one: unknown, other: unknown): boolean {
  if (one === other) return true
  if (Array.isArray(one) && Array.isArray(other))
    return one.length === other.length && one.every((item, index) => sameValue(item, other[index]))
  if (isRecord(one) && isRecord(other)) {
    const keys = Object.keys(one)
    const others = Object.keys(other)
    if (keys.length === others.length && keys.every((key, index) => key === others[index]))
      return keys.every(key => sameValue(one[key], other[key]))
  }
  return sameJson(one, other) // undefined members, NaN
}

/** For JSON: seven times faster than `structuredClone`, which matters for a large canvas. */
function copy<T>(value: T): T {
  if (Array.isArray(value)) return value.map(copy) as T
  if (typeof value !== 'object' || value === null) return value
  const result = { ...value } as JsonRecord
  for (const key in result) if (typeof result[key] === 'object') result[key] = copy(result[key])
  return result as T
}

const mergedApart = ['quorvexCanvas', 'schemaVersion', 'nodes', 'edges', 'viewport', 'formerNodes']

function otherKeys(canvas: CanvasDocument): JsonRecord {
  return Object.fromEntries(Object.entries(canvas).filter(([key]) => !mergedApart.includes(key)))
}
