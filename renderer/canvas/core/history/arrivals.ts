import type { CanvasEdge, CanvasNode } from '#creative-core/canvas-document'
import type { CanvasLook } from '#renderer/canvas/core/graph/canvas-records'
import { toRecord, type StoredRecord } from '#renderer/canvas/core/graph/stored-records'
import { sameNode } from './history-step.ts'
import { mediaOf, sameMedia } from './media-steps.ts'

/**
 * What others have changed between two looks: gives any other state of the canvas with it. What is different there stays
 * so; nothing is given where the two don't go together.
 */
export function changeBetween(before: CanvasLook, now: CanvasLook) {
  const last = { nodes: byId(before.nodes), edges: byId(before.edges) }
  const next = { nodes: byId(now.nodes), edges: byId(now.edges) }
  const newNodes = now.nodes.filter(({ id }) => !last.nodes.has(id))
  const newEdges = now.edges.filter(({ id }) => !last.edges.has(id))

  function follow(record: StoredRecord<CanvasNode>) {
    const [was, is] = [last.nodes.get(record.id), next.nodes.get(record.id)]
    if (!was || was === is) return record
    if (sameNode(record, was)) return is ?? []
    return is && sameMedia(record, was) ? withMedia(record, is) : record
  }

  return <Step extends CanvasLook>(step: Step): Step | undefined => {
    const known = byId(step.nodes)
    const nodes = [...step.nodes.flatMap(follow), ...newNodes.filter(({ id }) => !known.has(id))]
    const ids = new Set(nodes.map(({ id }) => id))
    const isLost = ({ value: { parentNode } }: StoredRecord<CanvasNode>) => parentNode && !ids.has(parentNode)
    if (nodes.some(isLost)) return
    const wires = byId(step.edges)
    const edges = [
      ...step.edges.filter(({ id }) => next.edges.has(id) || !last.edges.has(id)),
      ...newEdges.filter(({ id }) => !wires.has(id)),
    ]
    const holds = ({ value }: StoredRecord<CanvasEdge>) => ids.has(value.source) && ids.has(value.target)
    return { ...step, nodes, edges: edges.filter(holds) }
  }
}

function withMedia({ value }: StoredRecord<CanvasNode>, from: StoredRecord<CanvasNode>) {
  const outputs = { ...(value.data?.outputs as object), ...mediaOf(from) }
  return toRecord<CanvasNode>({ ...value, data: { ...value.data, outputs } })
}

export const byId = <T extends { id: string }>(records: readonly T[]) =>
  new Map(records.map(each => [each.id, each]))
