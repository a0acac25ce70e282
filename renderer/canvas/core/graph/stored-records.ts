import { computed, toRaw, type ComputedRef } from 'vue'
import type { CanvasEdge, CanvasNode } from '#creative-core/canvas-document'
import { isRecord, type JsonRecord, sameJson } from '#contracts/json'
import type { GraphEdge, GraphNode } from './canvas-graph.ts'

/** A node or edge as a file holds it. One that hasn't changed is the same object as before. */
export type StoredRecord<T = CanvasNode | CanvasEdge> = {
  id: string
  text: string
  /** Shared by all who ask: never change it. */
  readonly value: T
}

/** What the open page adds to records and no file keeps; and `data`, which goes its own way. */
const viewState = {
  node: new Set(
    'data computedPosition handleBounds selected dimensions isParent resizing dragging events initialized'.split(
      ' ',
    ),
  ),
  edge: new Set(
    'data selected sourceNode targetNode sourceX sourceY targetX targetY events initialized interactionWidth domAttributes'.split(
      ' ',
    ),
  ),
}

/** What every edge has; files may leave it out. */
export const edgeDefaults = {
  type: 'simple-bezier',
  animated: false,
  focusable: false,
  selectable: false,
  updatable: false,
}
const storedEdgeDefaults = { ...edgeDefaults, label: '' }

/**
 * Keys in one order and defaults filled in: a record then reads the same whether it comes from a file or from the
 * graph, and a canvas doesn't look edited as soon as it opens.
 */
export const storedNode = (node: GraphNode | CanvasNode) => pick(node, {}, viewState.node) as CanvasNode
export const storedEdge = (edge: GraphEdge | CanvasEdge) =>
  pick(edge, storedEdgeDefaults, viewState.edge) as CanvasEdge

/** Reads no more than it takes, so that a reader isn't woken by what it doesn't see. */
function pick(source: object, defaults: JsonRecord, left: ReadonlySet<string>) {
  const record = source as JsonRecord
  const keys = [...Object.keys(defaults), ...Object.keys(record)]
  const value = (key: string) => (key === 'style' ? plainStyle(record.style) : (record[key] ?? defaults[key]))
  const entries = keys
    .filter(key => !left.has(key))
    .sort()
    .map(key => [key, value(key)])
  return Object.fromEntries([...entries, ['data', record.data ?? {}]])
}

/** Sizes, colors and the like. A function, such as an address, could load something from the net as a canvas opens. */
const plainStyle = (style: unknown) =>
  isRecord(style)
    ? Object.fromEntries(Object.entries(style).filter(([, value]) => !String(value).includes('(')))
    : undefined

/** Reads records as `toStored` has them, and writes only those anew that have changed since they were last read. */
export function recordReader<Live extends object, T extends { id: string }>(toStored: (record: Live) => T) {
  const cells = new WeakMap<object, ComputedRef<StoredRecord<T>>>()
  return (record: Live) => {
    const cell = cells.get(record) ?? recordCell(record, toStored)
    cells.set(record, cell)
    return cell.value
  }
}

function recordCell<Live, T extends { id: string }>(record: Live, toStored: (record: Live) => T) {
  return computed<StoredRecord<T>>(before => {
    const next = toRecord(toStored(record))
    return before?.text === next.text ? before : next
  })
}

export function toRecord<T extends { id: string }>(stored: T): StoredRecord<T> {
  const text = JSON.stringify(stored)
  let value: T | undefined // most are only ever compared
  return {
    id: stored.id,
    text,
    get value() {
      return (value ??= JSON.parse(text) as T)
    },
  }
}

export const sameRecords = (one: readonly StoredRecord[], other: readonly StoredRecord[], same = sameText) =>
  one.length === other.length && one.every((record, index) => same(record, other[index]!))

const sameText = (one: StoredRecord, other: StoredRecord) => one.text === other.text

/** Gives a live record what a stored one holds, but for its `data`, and takes the rest away. Touches only what differs. */
export function restoreRecord(kind: keyof typeof viewState, target: object, stored: JsonRecord) {
  const live = target as JsonRecord
  const own = (key: string) => !viewState[kind].has(key) && typeof live[key] !== 'function'
  for (const key of Object.keys(live)) if (own(key) && stored[key] === undefined) delete live[key]
  for (const [key, value] of Object.entries(stored))
    if (own(key) && !sameJson(live[key], value)) live[key] = copyData(value)
}

/** Makes a node's data read as the stored one does. It stays the same object, which its body may have kept. */
export function restoreData(live: JsonRecord, stored: JsonRecord) {
  for (const key of Object.keys(live)) if (!(key in stored)) delete live[key]
  for (const [key, value] of Object.entries(stored))
    if (!sameJson(live[key], value)) live[key] = copyData(value)
  // records are compared by their text, so the order of the fields counts; no body needs to hear of that
  const quiet = toRaw(live)
  for (const key of Object.keys(stored)) {
    const value = quiet[key]
    delete quiet[key]
    quiet[key] = value
  }
}

/** A copy of a node's data. Functions are shared, so that data which writes itself to files goes on doing so. */
export function copyData<T>(value: T): T {
  if (Array.isArray(value)) return value.map(copyData) as T
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, copyData(entry)])) as T
}
