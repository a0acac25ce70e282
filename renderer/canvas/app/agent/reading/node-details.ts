import type { CanvasToolArguments } from '#contracts/agent/canvas-schemas'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { JsonRecord } from '#contracts/json'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { absoluteNodePosition } from '#renderer/canvas/core/groups/absolute-position'
import { nodeDisplayLabel } from '#renderer/canvas/core/node/node-label'
import { projectWithinBudget, type ReadTruncation } from './project-within-budget.ts'

type Reading = CanvasToolArguments<'getCanvasNodes'>
type Field = Reading['fields'][number]

const fieldOf: Record<Field, (node: GraphNode, graph: CanvasGraph) => unknown> = {
  label: nodeDisplayLabel,
  type: node => node.type,
  position: (node, graph) => absoluteNodePosition(graph, node),
  geometry: ({ parentNode, position: { x, y }, dimensions, draggable, deletable }) => ({
    parentId: parentNode || null,
    relativePosition: { x, y },
    width: dimensions.width || 0,
    height: dimensions.height || 0,
    draggable: draggable !== false,
    deletable: deletable !== false,
  }),
  ports: node => node.data.handles ?? [],
  outputs: node => node.data.outputs ?? {},
  data: node => node.data,
}

/** What `getCanvasNodes` tells of one node: some of its fields, or one value deep inside. */
export function nodeDetails(graph: CanvasGraph, node: GraphNode, reading: Reading) {
  return reading.path ? valueAtPath(graph, node, reading.path, reading) : someFields(graph, node, reading)
}

function valueAtPath(graph: CanvasGraph, node: GraphNode, path: string[], reading: Reading) {
  let value = fieldOf[path[0] as Field](node, graph)
  for (const step of path.slice(1)) {
    if (!isObject(value) || !Object.hasOwn(value, step))
      throw failure(msg`节点 ${node.id} 不存在路径 ${path.join('.')}`, 404)
    value = value[step]
  }
  if (reading.textOffset > 0 && typeof value !== 'string') throw failure('textOffset 仅用于字符串路径')
  if (reading.valueOffset > 0 && !isObject(value)) throw failure('valueOffset 仅用于数组或对象路径')
  return { id: node.id, path, ...projectWithinBudget(value, reading, path) }
}

function someFields(graph: CanvasGraph, node: GraphNode, reading: Reading) {
  const fields = [...new Set(reading.fields)]
  const record: JsonRecord = Object.fromEntries(fields.map(field => [field, fieldOf[field](node, graph)]))
  if (reading.dataKeys && isObject(record.data)) {
    const { data } = record
    const keys = reading.dataKeys.filter(key => Object.hasOwn(data, key))
    record.data = Object.fromEntries(keys.map(key => [key, data[key]]))
  }
  const { value, truncated } = projectWithinBudget(record, reading)
  // no path leads to the record itself: each field that is missing gets one
  const byField = (cut: ReadTruncation): ReadTruncation[] =>
    cut.path.length ? [cut] : fields.slice(cut.nextOffset).map(field => ({ path: [field], reason: 'budget' }))
  return {
    id: node.id,
    ...(value as JsonRecord),
    selected: Boolean(node.selected),
    truncated: truncated.flatMap(byField),
  }
}

const isObject = (value: unknown): value is JsonRecord => typeof value === 'object' && value !== null
