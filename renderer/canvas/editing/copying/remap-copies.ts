import { isRecord, type JsonRecord } from '#contracts/json'
import type { ReferenceScope } from '#contracts/workspace/workspace-reference'
import type { CanvasEdge, CanvasNode } from '#creative-core/canvas-document'
import { clearCanvasMediaTask } from '#creative-core/canvas-media'
import { remapCanvasTextSnapshots } from '#creative-core/canvas-text-snapshots'
import { isPromptModel, promptModelToText } from '#creative-core/prompt-model'
import { remapStoryboardCopies } from '#creative-core/storyboard/storyboard-copies'
import type { GraphEdge, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { linkingFields } from '#renderer/canvas/core/node/node-fields'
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
  /** Gives other things that copies don't share with what they were made from, such as a storyboard's revision. */
  newId?: (id: string) => string
}

/**
 * Rewrites what copies say of other nodes, in place: what was copied with them is meant in its copy. References to
 * others stay, as the copy may still be connected to those. `others` are the nodes that are on the canvas already.
 */
export function remapCopies(
  { nodes, edges, newIds, newId }: CopiedCanvas,
  scope: ReferenceScope,
  others: readonly GraphNode[] = [],
) {
  remapCanvasTextSnapshots(nodes, newIds, scope)
  remapStoryboardCopies(nodes, edges, newIds, newId)
  for (const { type, data = {} } of nodes) {
    clearCanvasMediaTask(data, data.taskRequestId as string) // a job stays with the node that ordered it
    delete data.segmentRemakeRun
    delete data.batchStart
    delete data.batchId
    for (const field of linkingFields(type))
      if (data[field] !== undefined) data[field] = withNewNames(data[field], newIds)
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

/** A field in which whatever names a copied node, by its id or a reference key, names its copy. */
function withNewNames(value: unknown, newIds: ReadonlyMap<string, string>): unknown {
  if (typeof value === 'string') return newIds.get(value) ?? remapReferenceKey(value, newIds)
  if (isPromptModel(value)) return remapPromptModelReferences(value, newIds)
  if (Array.isArray(value)) return value.map(entry => withNewNames(entry, newIds))
  if (!isRecord(value)) return value
  const entries = Object.entries(value)
  return Object.fromEntries(
    entries.map(([key, entry]) => [remapReferenceKey(key, newIds), withNewNames(entry, newIds)]),
  )
}
