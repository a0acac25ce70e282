import { failure } from '#contracts/errors'
import { isRecord } from '#contracts/json'
import { mapAsync } from '#contracts/sequential'
import { requireNode } from '#renderer/canvas/app/agent/reading/node-summaries'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { selectIfFree } from '#renderer/canvas/core/graph/select-nodes'
import { absoluteNodePosition } from '#renderer/canvas/core/groups/absolute-position'
import { canvasBoxes, isGroup, resizeGroup } from '#renderer/canvas/core/groups/group-frames'
import { waitForNodeBody } from '#renderer/canvas/core/node/node-bodies'
import { arrangeCanvas } from '#renderer/canvas/editing/arranging/arrange-canvas'
import { arrangeNodes } from '#renderer/canvas/editing/arranging/arrange-nodes'
import {
  groupNodes,
  mergeGroups,
  regroupNodes,
  ungroupNodes,
} from '#renderer/canvas/editing/groups/group-nodes'
import { canvasNodeTools } from '#renderer/canvas/node-kit/functions/node-tools'
import { nodeAnswer, placedNode, receipt, requireNodes, withNodes, type Operations } from './operation.ts'

type Name =
  | 'groupNodes'
  | 'ungroupNodes'
  | 'mergeGroups'
  | 'reparentNodes'
  | 'resizeGroups'
  | 'arrangeNodes'
  | 'arrangeCanvas'
  | 'estimateGroup'

export const groupOperations: Operations<Name> = {
  groupNodes: {
    oneStep: true,
    measures: true,
    async run({ graph }, { nodeIds, label }) {
      const [groupId] = groupNodes(graph, requireNodes(graph, nodeIds), label)
      return { ...(await selectedGroup(graph, groupId!)), nodeIds }
    },
  },

  ungroupNodes: {
    oneStep: true,
    async run({ graph }, { nodeIds }) {
      const groups = requireNodes(graph, nodeIds)
      if (!groups.every(isGroup)) throw failure('解组目标必须是 canvasGroup')
      const freed = ungroupNodes(graph, groups)
      await selectIfFree(graph, freed)
      return { removedGroupIds: groups.map(({ id }) => id), ...receipt('nodeIds', 'nodeCount', freed) }
    },
  },

  mergeGroups: {
    oneStep: true,
    measures: true,
    run({ graph }, { nodeIds, label }) {
      const groups = requireNodes(graph, nodeIds)
      if (!groups.every(isGroup)) throw failure('合并目标必须是 canvasGroup')
      const kept = requireNode(graph, mergeGroups(graph, groups)[0]!)
      if (label) kept.data.label = label
      return selectedGroup(graph, kept.id)
    },
  },

  reparentNodes: {
    oneStep: true,
    run: ({ graph }, { nodeIds, parentId }) => ({
      nodeIds: regroupNodes(graph, requireNodes(graph, nodeIds), parentId ?? undefined),
      parentId,
    }),
  },

  resizeGroups: {
    oneStep: true,
    measures: true,
    run({ graph }, { sizes }) {
      const planned = withNodes(graph, sizes).map(({ node, position, width, height }) => {
        if (!isGroup(node) || node.draggable === false) throw failure('只能调整允许移动的分组框')
        // what lies in a group stays where it is, so no change here moves another of them
        const now = absoluteNodePosition(graph, node)
        const to = position ?? now
        return { node, by: { x: to.x - now.x, y: to.y - now.y }, width, height }
      })
      for (const { node, by, width, height } of planned)
        resizeGroup(graph.nodes.value, node, {
          x: node.position.x + by.x,
          y: node.position.y + by.y,
          width,
          height,
        })
      return {
        nodes: planned.map(({ node, width, height }) => ({ ...placedNode(graph, node), width, height })),
      }
    },
  },

  arrangeNodes: {
    oneStep: true,
    measures: true,
    run({ graph }, { nodeIds, mode }) {
      const nodes = requireNodes(graph, nodeIds)
      arrangeNodes(graph, nodes, mode)
      return { nodes: nodes.map(node => placedNode(graph, node)), mode }
    },
  },

  arrangeCanvas: {
    oneStep: true,
    async run({ graph, signal }) {
      const { arrangedNodeIds, viewport } = await arrangeCanvas(graph, signal)
      return { ...receipt('arrangedNodeIds', 'arrangedCount', arrangedNodeIds), viewport }
    },
  },

  estimateGroup: {
    async run({ graph, signal }, { groupId }) {
      const group = requireNode(graph, groupId)
      if (!isGroup(group)) throw failure('目标必须是 canvasGroup 分组')
      const { withMembers, positionOf } = canvasBoxes(graph.nodes.value)
      const ids = withMembers([group])
        .map(node => ({ id: node.id, ...positionOf(node) }))
        .sort((one, other) => one.y - other.y || one.x - other.x)
        .map(({ id }) => id)
      // a node whose body can't be loaded generates nothing
      await Promise.allSettled(ids.map(id => waitForNodeBody(graph, id, signal)))

      const tools = canvasNodeTools(graph)
      const generating = [...tools.list(ids, ['node:generateImage', 'node:generateVideo'])]
      const nodes = await mapAsync(generating, async ({ nodeId, nodeLabel, name }) => {
        const config = await tools.call({ nodeId, name: 'node:getConfig', args: { quote: true } }, signal)
        const points = isRecord(config) && isRecord(config.estimate) ? config.estimate.points : null
        return {
          nodeId,
          label: nodeLabel,
          generate: name,
          points: typeof points === 'number' ? points : null,
        }
      })
      const total = nodes.reduce((sum, { points }) => sum + (points ?? 0), 0)
      return {
        groupId,
        nodeCount: nodes.length,
        totalPoints: Math.round(total * 10_000) / 10_000,
        unquoted: nodes.filter(({ points }) => points === null).length,
        nodes,
        generationStarted: false,
      }
    },
  },
}

async function selectedGroup(graph: CanvasGraph, groupId: string) {
  await selectIfFree(graph, [groupId])
  return { groupId, ...nodeAnswer(graph, requireNode(graph, groupId)) }
}
