import { isMediaWork } from '#contracts/agent/canvas-control'
import type { CanvasToolArguments } from '#contracts/agent/canvas-schemas'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { CanvasPoint } from '#creative-core/canvas-document'
import { canvasTree } from '#creative-core/canvas-groups'
import { requireNode } from '#renderer/canvas/app/agent/reading/node-summaries'
import type { Size } from '#renderer/canvas/core/graph/box'
import { selectOnly, type CanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { selectIfFree } from '#renderer/canvas/core/graph/select-nodes'
import { GROUP_TYPE } from '#renderer/canvas/core/groups/group-frames'
import { rememberPrompts } from '#renderer/canvas/core/history/prompt-steps'
import { canAddNode, findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { waitForNodeBody } from '#renderer/canvas/core/node/node-bodies'
import { addNode } from '#renderer/canvas/editing/add-node'
import { copyNodes } from '#renderer/canvas/editing/copying/copy-nodes'
import { duplicateNodes } from '#renderer/canvas/editing/copying/duplicate-nodes'
import { pasteNodes } from '#renderer/canvas/editing/copying/paste-nodes'
import { deleteCanvasNodes } from '#renderer/canvas/editing/delete-nodes'
import { addEmptyGroup, EMPTY_GROUP } from '#renderer/canvas/editing/groups/group-nodes'
import { placeInView } from '#renderer/canvas/editing/placing/place-in-view'
import { showToUser } from '#renderer/canvas/editing/placing/show-nodes'
import { canvasNodeTools } from '#renderer/canvas/node-kit/functions/node-tools'
import { importWorkspaceFilesAsNodes } from '#renderer/canvas/node-kit/intake/import-library-files'
import { translateUi } from '#renderer/i18n'
import { closeField } from '#renderer/keys'
import { readPageClipboardText } from '#renderer/kit'
import { assertNodesUnwritten } from './assert-unwritten.ts'
import { nodeAnswer, placedNode, receipt, requireNodes, withNodes, type Operations } from './operation.ts'

type Name =
  | 'addNode'
  | 'deleteNodes'
  | 'moveNodes'
  | 'renameNodes'
  | 'selectNodes'
  | 'duplicateNodes'
  | 'copyNodes'
  | 'pasteNodes'
  | 'importCanvasAssets'
  | 'nodeTools'

export const nodeOperations: Operations<Name> = {
  addNode: {
    oneStep: true,
    async run({ graph, signal }, { type, position, label }) {
      const placeFor = (size: Size) => snapped(graph, position ?? placeInView(graph, size))
      if (type === GROUP_TYPE)
        return nodeAnswer(graph, addEmptyGroup(graph, placeFor(EMPTY_GROUP), label), EMPTY_GROUP)
      const kind = findNodeKind(type)
      if (!kind || !canAddNode(type))
        throw failure(
          msg`节点类型未启用或尚未加载，请先用 ${'getCanvas({include:["nodeTypes"]})'} 查询可用类型`,
        )
      const node = addNode(graph, kind, placeFor(kind.size), label ?? translateUi(kind.label))
      await waitForNodeBody(graph, node.id, signal)
      if (!position) showToUser(graph, [node.id])
      return nodeAnswer(graph, node, kind.size)
    },
  },

  deleteNodes: {
    oneStep: true,
    async run({ graph, signal }, args) {
      const chosen = requireNodes(graph, args.nodeIds)
      const leaving = canvasTree(graph.nodes.value).withMembers(chosen)
      assertNodesUnwritten(
        graph,
        leaving.map(({ id }) => id),
      )
      const { nodeIds, edgeIds } = await deleteCanvasNodes(graph, chosen, signal)
      const nodes = receipt('nodeIds', 'nodeCount', nodeIds)
      const edges = receipt('removedEdgeIds', 'removedEdgeCount', edgeIds)
      return { ...nodes, ...edges, truncated: nodes.truncated || edges.truncated }
    },
  },

  moveNodes: {
    oneStep: true,
    run({ graph }, { moves }) {
      const places = new Map(
        withNodes(graph, moves).map(({ node, position }) => [node, snapped(graph, position)]),
      )
      const planned = [...places].map(([node, { x, y }]) => {
        if (node.draggable === false) throw failure(msg`节点不允许移动：${node.id}`, 409)
        const origin = groupPlaceAfter(graph, node, places)
        return { node, position: { x: x - origin.x, y: y - origin.y } }
      })
      for (const { node, position } of planned) node.position = position
      return { nodes: planned.map(({ node }) => nodeAnswer(graph, node)) }
    },
  },

  renameNodes: {
    oneStep: true,
    run({ graph }, { renames }) {
      const planned = renames.map(({ nodeId, label }) => ({ node: requireNode(graph, nodeId), label }))
      for (const { node, label } of planned) node.data.label = label
      return { nodes: planned.map(({ node }) => nodeAnswer(graph, node)) }
    },
  },

  selectNodes: {
    unsaved: true,
    run({ graph }, { nodeIds }) {
      const nodes = requireNodes(graph, nodeIds)
      if (nodes.some(({ selectable }) => selectable === false)) throw failure('节点不允许选择', 409)
      closeField(graph.vueFlowRef.value)
      selectOnly(graph, nodes)
      graph.nodesSelectionActive.value = nodes.length > 1
      const selected = graph.getSelectedNodes.value.map(({ id }) => id)
      return receipt('selectedNodeIds', 'selectedCount', selected)
    },
  },

  duplicateNodes: {
    oneStep: true,
    measures: true,
    async run({ graph, signal }, { nodeIds, withEdges }) {
      const { ids, rootIds } = await duplicateNodes(graph, requireNodes(graph, nodeIds), {
        signal,
        withEdges,
      })
      await selectIfFree(graph, rootIds)
      const idMap = Object.fromEntries([...ids].slice(0, 100))
      return { rootIds, idMap, nodeCount: ids.size, truncated: ids.size > 100 }
    },
  },

  copyNodes: {
    run: ({ canvas, graph, signal }, { nodeIds, writeSystemClipboard }) =>
      copyNodes(graph, requireNodes(graph, nodeIds), {
        directory: canvas.directory(),
        signal,
        toSystemClipboard: writeSystemClipboard,
      }),
  },

  pasteNodes: {
    oneStep: true,
    async run({ canvas, graph, signal }, { position, command }) {
      const marker = command ?? (await readPageClipboardText())
      const target = { directory: canvas.directory(), at: position, canAddNode, unselected: true, signal }
      const { nodeIds, rootIds } = await pasteNodes(graph, marker, target)
      await selectIfFree(graph, rootIds)
      return { ...receipt('rootIds', 'rootCount', rootIds), ...receipt('nodeIds', 'nodeCount', nodeIds) }
    },
  },

  importCanvasAssets: {
    oneStep: true,
    async run({ canvas, graph, files, signal }, { paths, position }) {
      const ids = await importWorkspaceFilesAsNodes(
        { ...canvas, signal: () => signal },
        files,
        paths,
        position,
      )
      if (!position) showToUser(graph, ids)
      return { nodes: requireNodes(graph, ids).map(node => placedNode(graph, node)) }
    },
  },

  nodeTools: {
    async run({ canvas, graph, signal }, call) {
      await waitForNodeBody(graph, requireNode(graph, call.nodeId).id, signal)
      if (writesOver(call)) assertNodesUnwritten(graph, [call.nodeId])
      if (ORDERS.test(call.name)) assertNodesUnwritten(graph, [call.nodeId], '.promptInput')
      const work = () => canvasNodeTools(graph).call(call, signal)
      // in the minutes of ffmpeg, only the user writes prompts
      if (isMediaWork({ name: 'nodeTools', args: call })) return work()
      return rememberPrompts(canvas.history.recordAside, graph, [call.nodeId], work)
    },
  },
}

/** Functions that put other words in the place of those that somebody may be writing. */
const writesOver = ({ name, args }: CanvasToolArguments<'nodeTools'>) =>
  /^node:(generateText|setShots)$/.test(name) ||
  (name === 'node:importStoryboard' && args.mode === 'replace') ||
  (/^node:set/.test(name) && (args.text ?? args.prompt) !== undefined)

/** Functions that order what the prompt says. */
const ORDERS = /^node:generate(Image|Inpaint|Video)$/

function snapped({ snapToGrid, snapGrid }: CanvasGraph, { x, y }: CanvasPoint) {
  const [across, down] = snapGrid.value
  return snapToGrid.value ? { x: Math.round(x / across) * across, y: Math.round(y / down) * down } : { x, y }
}

/** Where a node's group will lie on the canvas, once the nodes of `places` have moved there. */
function groupPlaceAfter(graph: CanvasGraph, node: GraphNode, places: ReadonlyMap<GraphNode, CanvasPoint>) {
  const groups: GraphNode[] = []
  for (let group = graph.findNode(node.parentNode); group; group = graph.findNode(group.parentNode)) {
    if (groups.includes(group)) throw failure('分组关系存在循环', 409)
    groups.push(group)
  }
  return groups.reduceRight<CanvasPoint>(
    (around, group) =>
      places.get(group) ?? { x: around.x + group.position.x, y: around.y + group.position.y },
    { x: 0, y: 0 },
  )
}
