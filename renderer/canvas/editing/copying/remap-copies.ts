import { isRecord, type JsonRecord } from '#contracts/json'
import type { ReferenceScope } from '#contracts/workspace/workspace-reference'
import type { CanvasEdge, CanvasNode } from '#creative-core/canvas-document'
import { clearCanvasMediaTask } from '#creative-core/canvas-media'
import { remapCanvasTextSnapshots } from '#creative-core/canvas-text-snapshots'
import { isPromptModel, promptModelToText } from '#creative-core/prompt-model'
import { remapStoryboardCopies } from '#creative-core/storyboard/storyboard-copies'
import type { GraphEdge, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { targetInputValues } from '#renderer/canvas/core/ports/data-flow'
import {
  encodeReferenceKey,
  remapReferenceKey,
  sortByReferenceOrder,
} from '#renderer/canvas/core/ports/reference-keys'
import {
  promptModelWithReferences,
  promptReferenceItems,
  remapPromptModelReferences,
} from '#renderer/canvas/core/ports/prompt-references'

export type CopiedCanvas = {
  /** With their new ids. */
  nodes: CanvasNode[]
  edges: CanvasEdge[]
  /** From the ids that were copied to those of the copies. */
  newIds: ReadonlyMap<string, string>
}

/**
 * Rewrites what copies say of other nodes, in place: what was copied with them is meant in its copy. References to
 * others stay, as the copy may still be connected to those. `others` are the nodes that are on the canvas already.
 */
export function remapCopies(
  { nodes, edges, newIds }: CopiedCanvas,
  scope: ReferenceScope,
  others: readonly GraphNode[] = [],
) {
  remapCanvasTextSnapshots(nodes, newIds, scope)
  remapStoryboardCopies(nodes, edges, newIds)
  for (const { type, data = {} } of nodes) {
    clearCanvasMediaTask(data, data.taskRequestId as string) // a job stays with the node that ordered it
    if (type === 'remote-videoGenerationNode') remapVideoData(data, newIds)
    if (isRecord(data.imageReferenceRoles))
      data.imageReferenceRoles = mapEntries(data.imageReferenceRoles, (key, role) => [
        remapReferenceKey(key, newIds),
        role,
      ])
    if (isRecord(data.referenceOrder))
      data.referenceOrder = mapEntries(data.referenceOrder, (port, keys) => [port, remapKeys(keys, newIds)])
    if (isPromptModel(data.promptModel))
      data.promptModel = remapPromptModelReferences(data.promptModel, newIds)
  }
  const known = new Map([...others, ...(nodes as unknown as GraphNode[])].map(node => [node.id, node]))
  for (const { id, data = {} } of nodes) {
    const order = isRecord(data.referenceOrder) && data.referenceOrder.in
    if (!isPromptModel(data.promptModel) || !Array.isArray(order)) continue
    const arriving = targetInputValues(id, 'in', key => known.get(key), edges as unknown as GraphEdge[])
    const sorted = sortByReferenceOrder(arriving, order)
    const prompt = promptModelWithReferences(data.promptModel, promptReferenceItems(sorted))
    data.referenceOrder = { ...(data.referenceOrder as JsonRecord), in: sorted.map(encodeReferenceKey) }
    data.promptModel = prompt
    data.prompt = promptModelToText(prompt)
  }
}

function remapVideoData(data: JsonRecord, newIds: ReadonlyMap<string, string>) {
  const { keyframes, pinnedFrames, segmentRemakeDraft: draft } = data
  if (Array.isArray(keyframes))
    data.keyframes = keyframes.map(frame =>
      isRecord(frame) ? { ...frame, reference: remapFrame(frame.reference, newIds) } : frame,
    )
  if (isRecord(pinnedFrames))
    for (const frame of ['firstFrame', 'lastFrame'])
      if (frame in pinnedFrames) pinnedFrames[frame] = remapFrame(pinnedFrames[frame], newIds)
  delete data.segmentRemakeRun
  delete data.batchStart
  const source = isRecord(draft) && draft.source
  if (isRecord(source)) source.nodeId = newIds.get(source.nodeId as string) ?? source.nodeId
}

/** Frames are named by the JSON text of a node's id and its port. */
function remapFrame(reference: unknown, newIds: ReadonlyMap<string, string>) {
  if (typeof reference !== 'string') return reference
  return decodeURIComponent(remapReferenceKey(encodeURIComponent(reference), newIds))
}

const remapKeys = (keys: unknown, newIds: ReadonlyMap<string, string>) =>
  Array.isArray(keys)
    ? keys.map(key => (typeof key === 'string' ? remapReferenceKey(key, newIds) : key))
    : keys

const mapEntries = (record: JsonRecord, change: (key: string, value: unknown) => [string, unknown]) =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => change(key, value)))
