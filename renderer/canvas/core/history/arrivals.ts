import type { CanvasEdge, CanvasNode } from '#creative-core/canvas-document'
import type { CanvasLook } from '#renderer/canvas/core/graph/canvas-records'
import { toRecord, type StoredRecord } from '#renderer/canvas/core/graph/stored-records'
import { sameNode } from './history-step.ts'
import { mediaOf, sameMedia } from './media-steps.ts'

/**
 * What has arrived by itself between two looks, such as finished pictures: gives any other state of the canvas with it.
 * What is different there stays so.
 */
export function arrivalBetween(before: CanvasLook, now: CanvasLook) {
  const [last, next] = [byId(before.nodes), byId(now.nodes)]
  const newNodes = now.nodes.filter(({ id }) => !last.has(id))
  const edges = new Set(before.edges.map(({ id }) => id))
  const newEdges = now.edges.filter(({ id }) => !edges.has(id))

  function follow(record: StoredRecord<CanvasNode>) {
    const [was, is] = [last.get(record.id), next.get(record.id)]
    if (!was || !is || was === is) return record
    if (sameNode(record, was)) return is
    return sameMedia(record, was) ? withMedia(record, is) : record
  }

  return <Step extends CanvasLook>(step: Step): Step => {
    const nodes = step.nodes.map(follow)
    const ids = new Set(nodes.map(({ id }) => id))
    for (const record of newNodes) {
      const { parentNode } = record.value
      if (ids.has(record.id) || (parentNode && !ids.has(parentNode))) continue
      nodes.push(record)
      ids.add(record.id)
    }
    const wires = new Set(step.edges.map(({ id }) => id))
    const fits = ({ id, value }: StoredRecord<CanvasEdge>) =>
      !wires.has(id) && ids.has(value.source) && ids.has(value.target)
    return { ...step, nodes, edges: [...step.edges, ...newEdges.filter(fits)] }
  }
}

function withMedia({ value }: StoredRecord<CanvasNode>, from: StoredRecord<CanvasNode>) {
  const outputs = { ...(value.data?.outputs as object), ...mediaOf(from) }
  return toRecord<CanvasNode>({ ...value, data: { ...value.data, outputs } })
}

export const byId = <T extends { id: string }>(records: readonly T[]) =>
  new Map(records.map(each => [each.id, each]))
