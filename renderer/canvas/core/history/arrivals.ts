import { type JsonRecord, sameJson } from '#contracts/json'
import type { CanvasEdge, CanvasNode } from '#creative-core/canvas-document'
import { brokenParents } from '#creative-core/canvas-groups'
import type { CanvasLook } from '#renderer/canvas/core/graph/canvas-records'
import { toRecord, type StoredRecord } from '#renderer/canvas/core/graph/stored-records'
import { GROUP_TYPE } from '#renderer/canvas/core/groups/group-frames'
import { carryChange, carryOrder } from './carry-change.ts'
import { sameNode, structureOf } from './history-step.ts'
import { mediaOf, sameMedia } from './media-steps.ts'

/**
 * What others have changed between two looks: gives any other state of the canvas with it. What is different there stays
 * so; and so does all of it where a node would lose its group.
 */
export function changeBetween(before: CanvasLook, now: CanvasLook) {
  const last = { nodes: byId(before.nodes), edges: byId(before.edges) }
  const next = { nodes: byId(now.nodes), edges: byId(now.edges) }
  const newNodes = now.nodes.filter(({ id }) => !last.nodes.has(id))
  const taken = new Set(newNodes.map(placeOf))
  const newEdges = now.edges.filter(({ id }) => !last.edges.has(id))

  function follow(record: StoredRecord<CanvasNode>) {
    const [was, is] = [last.nodes.get(record.id), next.nodes.get(record.id)]
    if (!was && !is && taken.has(placeOf(record))) return beside(record)
    if (!was || was === is) return record
    if (sameNode(record, was)) return is ?? []
    if (!is) return record
    const carried = withChange(record, was, is)
    return sameMedia(record, was) ? withMedia(carried, is) : carried
  }

  /** Where the others have found the same nodes, theirs is the order as well. */
  function inOrder(step: CanvasLook, nodes: StoredRecord<CanvasNode>[]) {
    const [was, is, own] = [before, now, step].map(look => look.nodes.map(({ id }) => id))
    if (!sameJson(was, own)) return nodes
    const found = byId(nodes)
    return carryOrder(was!, is!, own!).flatMap(id => found.get(id) ?? [])
  }

  return <Step extends CanvasLook>(step: Step): Step => {
    const known = { nodes: byId(step.nodes), edges: byId(step.edges) }
    const added = newNodes.filter(({ id }) => !known.nodes.has(id))
    const nodes = inOrder(step, [
      ...added.filter(isGroup), // they lie behind their members
      ...step.nodes.flatMap(follow),
      ...added.filter(record => !isGroup(record)),
    ])
    if (brokenParents(nodes.map(({ value }) => value)).length) return step
    const ids = new Set(nodes.map(({ id }) => id))
    const edges = [
      ...step.edges.filter(({ id }) => next.edges.has(id) || !last.edges.has(id)),
      ...newEdges.filter(({ id }) => !known.edges.has(id)),
    ]
    const holds = ({ value }: StoredRecord<CanvasEdge>) => ids.has(value.source) && ids.has(value.target)
    return { ...step, nodes, edges: edges.filter(holds) }
  }
}

const isGroup = ({ value }: StoredRecord<CanvasNode>) => value.type === GROUP_TYPE

const placeOf = ({ value: { position, parentNode } }: StoredRecord<CanvasNode>) =>
  [position.x, position.y, parentNode].join()

/** New pictures come to where the last ones were, if those are undone. */
const beside = ({ value }: StoredRecord<CanvasNode>) =>
  toRecord({ ...value, position: { x: value.position.x + 40, y: value.position.y + 40 } })

/** Where a node stands is one value, and so is each field of its data; but of a storyboard, each cell is one. */
function withChange(record: StoredRecord<CanvasNode>, from: StoredRecord, to: StoredRecord) {
  const states = [from, to, record].map(each => structureOf(each).value as CanvasNode)
  const [was, is, own] = states.map(({ data = {} }) => data) as [JsonRecord, JsonRecord, JsonRecord]
  const places = states.map(({ data: _data, ...node }) => node) as [unknown, unknown, CanvasNode]
  const data = { ...record.value.data }
  for (const field of Object.keys({ ...was, ...is, ...own })) {
    const carry = field === 'storyboard' ? carryChange : takeWhole
    data[field] = carry(was[field], is[field], own[field])
  }
  return toRecord<CanvasNode>({ ...(takeWhole(...places) as CanvasNode), data })
}

const takeWhole = (was: unknown, is: unknown, other: unknown) => (sameJson(was, other) ? is : other)

function withMedia({ value }: StoredRecord<CanvasNode>, from: StoredRecord<CanvasNode>) {
  const outputs = { ...(value.data?.outputs as object), ...mediaOf(from) }
  return toRecord<CanvasNode>({ ...value, data: { ...value.data, outputs } })
}

export const byId = <T extends { id: string }>(records: readonly T[]) =>
  new Map(records.map(each => [each.id, each]))
