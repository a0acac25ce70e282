import { computed, type Ref } from 'vue'
import {
  canvasSchemas,
  isCanvasReadTool,
  type CanvasReadToolName,
  type CanvasToolArguments,
} from '#contracts/agent/canvas-schemas'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { nodeDisplayLabel } from '#renderer/canvas/core/node/node-label'
import type { CanvasListEntry, CanvasToolCall } from '#renderer/canvas/core/services/canvas-services'
import { readTexts } from '#renderer/canvas/editing/texts/text-documents'
import { canvasNodeTools } from '#renderer/canvas/node-kit/functions/node-tools'
import { parseToolArguments } from '#renderer/canvas/node-kit/functions/tool-arguments'
import { jsonSizeWithin } from './json-size.ts'
import { nodeDetails } from './node-details.ts'
import { edgeSummary, knownNodeIds, nodeSummary, requireNode } from './node-summaries.ts'
import { canvasReadLimits, queryDigest, readCursor, takePage, writeCursor } from './read-pages.ts'

export type CanvasReadSource = {
  graph: CanvasGraph
  canvases: () => readonly CanvasListEntry[]
  folders: () => readonly string[]
  nodeTypes: () => readonly { type: string; label: string }[]
}

type ReadTool<Name extends CanvasReadToolName> = (
  source: CanvasReadSource,
  args: CanvasToolArguments<Name>,
  at: { offset: number; canvasId: string },
) => { next?: number; [member: string]: unknown }

/** The five ways in which agents read one canvas: in pages, and never more than fits a model's context. */
export function createCanvasReadTools(source: CanvasReadSource) {
  const { graph } = source
  const reader = crypto.randomUUID()
  const nodeRevision = listRevision(graph.nodes)
  const edgeRevision = listRevision(graph.edges)

  function revisionFor(tool: CanvasReadToolName, { nodeIds = [] }: { nodeIds?: readonly string[] }) {
    if (tool === 'getCanvasEdges') return edgeRevision()
    if (tool !== 'getNodeTools') return nodeRevision()
    return `${nodeRevision()}:${canvasNodeTools(graph).versionOf(nodeIds)}`
  }

  return async ({ name: tool, args = {} }: CanvasToolCall, canvasId: string, signal?: AbortSignal) => {
    if (!isCanvasReadTool(tool)) throw failure('未知画布查询')
    const { cursor, ...query } = await parseToolArguments(tool, canvasSchemas[tool], args, { log: false })
    const requested = query.canvasId === canvasId ? undefined : query.canvasId
    if (requested) console.warn('[canvas] unrecognized canvasId ignored', { requested, canvasId, tool })
    const lists = tool === 'getCanvas' ? includedLists(source, query as never) : null
    const digest = await queryDigest([tool, query, lists])
    if (tool === 'getCanvasNodes') await readAskedTexts(graph, query as never)
    signal?.throwIfAborted()

    const key = { reader, canvasId, revision: revisionFor(tool, query as never), query: digest, tool }
    const { next, ...members } = readTools[tool](source, query as never, {
      offset: readCursor(cursor, key),
      canvasId,
    })
    const answer: JsonRecord = {
      canvasId,
      ...(requested && { canvasIdMismatch: true, requestedCanvasId: requested.slice(0, 200) }),
      ...members,
      hasMore: next !== undefined,
      nextCursor: next === undefined ? null : writeCursor(key, next),
    }
    if (jsonSizeWithin(answer) > canvasReadLimits.answer)
      throw failure('读取结果超过 64 KiB，请缩小查询范围', 413)
    return answer
  }
}

/** A text comes from its file some time after its canvas has opened; one that can't be read is left out. */
async function readAskedTexts(
  graph: CanvasGraph,
  { nodeIds, fields, path = [] }: CanvasToolArguments<'getCanvasNodes'>,
) {
  if (![...fields, path[0]].some(field => field === 'outputs' || field === 'data')) return
  const nodes = nodeIds.flatMap(id => graph.findNode(id) ?? [])
  await Promise.allSettled(nodes.map(node => readTexts(graph, [node])))
}

/** Counts changes of which elements a list holds, in what order; not of the elements themselves. */
function listRevision(list: Ref<object[]>) {
  const seen = computed((before?: { elements: object[]; revision: number }) => {
    const elements = [...list.value]
    const same =
      before?.elements.length === elements.length && elements.every((one, at) => one === before.elements[at])
    return same ? before : { elements, revision: (before?.revision ?? 0) + 1 }
  })
  return () => seen.value.revision
}

const readTools: { [Name in CanvasReadToolName]: ReadTool<Name> } = {
  getCanvas(source, args, { offset, canvasId }) {
    const { graph } = source
    const { canvases, nodeTypes, folders } = includedLists(source, args)
    const length = Math.max(...[canvases, nodeTypes, folders].map(list => list?.length ?? 0))
    const rows = Array.from({ length }, (_, row) => [canvases?.[row], nodeTypes?.[row], folders?.[row]])
    const { items, next } = takePage(rows, { offset, limit: args.limit }, row => row)
    const page = <Entry>(list: readonly Entry[]) => list.slice(offset, offset + items.length)
    return {
      id: canvasId,
      nodeCount: graph.nodes.value.length,
      edgeCount: graph.edges.value.length,
      selectedCount: graph.getSelectedNodes.value.length,
      viewport: { ...graph.viewport.value },
      ...(canvases && { canvases: page(canvases), canvasCount: canvases.length }),
      ...(folders && { folders: page(folders), folderCount: folders.length }),
      ...(nodeTypes && { availableNodeTypes: page(nodeTypes), nodeTypeCount: nodeTypes.length }),
      next,
    }
  },

  findCanvasNodes({ graph }, args, { offset }) {
    const all = graph.nodes.value
    const query = args.query?.trim().toLocaleLowerCase()
    const matches = (node: GraphNode) =>
      liesIn(graph, node, args) &&
      (args.types?.includes(node.type) ?? true) &&
      (!args.selectedOnly || node.selected) &&
      (!query || `${node.id} ${nodeDisplayLabel(node)}`.toLocaleLowerCase().includes(query))
    const { items, scanned, next } = takePage(all, { offset, limit: args.limit }, node =>
      matches(node) ? nodeSummary(node) : undefined,
    )
    return { nodes: items, scanned, totalNodes: all.length, next }
  },

  getCanvasNodes({ graph }, args, { offset }) {
    const details = (id: string) => nodeDetails(graph, requireNode(graph, id), args)
    const { items, next } = takePage([...new Set(args.nodeIds)], { offset }, details)
    return { nodes: items, next }
  },

  getCanvasEdges({ graph }, { nodeIds, direction, limit }, { offset }) {
    const all = graph.edges.value
    const { known, note } = knownNodeIds(graph, nodeIds)
    const { items, scanned, next } = takePage(all, { offset, limit }, edge => {
      const leaves = direction !== 'incoming' && known.includes(edge.source)
      const arrives = direction !== 'outgoing' && known.includes(edge.target)
      return !known.length || leaves || arrives ? edgeSummary(edge) : undefined
    })
    return { edges: items, scanned, totalEdges: all.length, ...note, next }
  },

  getNodeTools({ graph }, { nodeIds, names, limit }, { offset }) {
    for (const id of nodeIds) requireNode(graph, id)
    const entries = [...canvasNodeTools(graph).list(nodeIds, names)].sort(
      (one, other) => Number(MAIN_FUNCTIONS.test(other.name)) - Number(MAIN_FUNCTIONS.test(one.name)),
    )
    const { items, next } = takePage(entries, { offset, limit }, entry => entry)
    return { nodeTools: items, next }
  },
}

/** What most agents have come for, and what few look for on a second page. */
const MAIN_FUNCTIONS = /^node:(generate|[gs]et(Config|Prompt)$)/

function includedLists(source: CanvasReadSource, { include = [] }: CanvasToolArguments<'getCanvas'>) {
  return {
    canvases: include.includes('canvases') ? source.canvases() : undefined,
    nodeTypes: include.includes('nodeTypes') ? source.nodeTypes() : undefined,
    folders: include.includes('folders') ? source.folders() : undefined,
  }
}

/** Null stands for the canvas itself. */
function liesIn(graph: CanvasGraph, node: GraphNode, args: CanvasToolArguments<'findCanvasNodes'>) {
  if (!args.parentIds) return true
  const passed = new Set<GraphNode>()
  for (let at: GraphNode | undefined = node; at && !passed.has(at); at = graph.findNode(at.parentNode)) {
    if (args.parentIds.includes(at.parentNode || null)) return true
    if (!args.includeDescendants) break
    passed.add(at)
  }
  return false
}
