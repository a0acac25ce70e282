import { isRecord, type JsonRecord, sameJson } from '#contracts/json'
import type { CanvasNode } from '#creative-core/canvas-document'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { NodeOutputs } from '#renderer/canvas/core/node/node-data'
import { copyData, type StoredRecord } from '#renderer/canvas/core/graph/stored-records'

/** Nodes that hold a file which the user can replace, or have made anew. */
const holders = new Set([
  'remote-imageNode',
  'remote-imageGenerationNode',
  'remote-videoNode',
  'remote-videoGenerationNode',
  'remote-audioNode',
])

const known = new WeakMap<StoredRecord, JsonRecord>()

/** The picture, film or sound of a node, by port. */
export function mediaOf(record: StoredRecord): JsonRecord {
  const media = known.get(record) ?? readMedia(record.value as CanvasNode)
  known.set(record, media)
  return media
}

function readMedia({ type, data }: CanvasNode) {
  if (!holders.has(type ?? '') || !isRecord(data?.outputs)) return {}
  const isFile = (output: unknown) => isRecord(output) && isRecord(output.value) && output.value.url
  return Object.fromEntries(Object.entries(data.outputs).filter(([, output]) => isFile(output)))
}

/** Whether neither shows a file in the place of the other's. One that came into an empty node was no step. */
export function sameMedia(one: StoredRecord, other: StoredRecord | undefined) {
  if (!other || one.text === other.text) return true
  const now = mediaOf(other)
  return Object.entries(mediaOf(one)).every(([port, output]) => !now[port] || sameJson(output, now[port]))
}

/** Shows again what was replaced. A node that has been filled since stays as it is. */
export function restoreMedia({ data }: GraphNode, record: StoredRecord) {
  const outputs: JsonRecord = data.outputs ?? {}
  const replaced = Object.entries(mediaOf(record)).filter(
    ([port, output]) => outputs[port] && !sameJson(output, outputs[port]),
  )
  if (replaced.length) data.outputs = { ...outputs, ...copyData(Object.fromEntries(replaced)) } as NodeOutputs
}
