import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { canvasTree } from '#creative-core/canvas-groups'
import type { CanvasCommand } from '#renderer/canvas/core/commands/canvas-command'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { beginCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import type { CanvasHistory } from '#renderer/canvas/core/history/use-canvas-history'
import { askToLeave, endingJobs, type Leaving } from '#renderer/canvas/core/node/leave-canvas'
import { translateUi } from '#renderer/i18n'
import { askToDelete } from '#renderer/kit'
import { untangleStoryboards } from './storyboards/unbind-outputs.ts'

/**
 * Takes nodes off the canvas, with all that lies in them, once all who have a say agree. Until then it stays as it is,
 * and when it changes meanwhile, nothing is deleted. Nor is it while a job runs that would be paid for nothing, unless
 * the user has agreed.
 */
export async function deleteCanvasNodes(
  graph: CanvasGraph,
  chosen: readonly GraphNode[],
  signal?: AbortSignal,
  ending: Leaving['ending'] = 'free',
) {
  const nodes = canvasTree(graph.nodes.value).withMembers(chosen).reverse() // members before their groups
  const ids = new Set(nodes.map(({ id }) => id))
  const wires = () =>
    graph.edges.value.filter(({ source, target, data }) =>
      [source, target, data?.storyboardOwner].some(id => ids.has(id)),
    )
  const ends = () =>
    wires().map(edge => [edge.id, edge.source, edge.sourceHandle, edge.target, edge.targetHandle])
  const edgeIds = wires().map(({ id }) => id)
  const wired = JSON.stringify(ends())
  const work = beginCanvasWork(graph, [signal], {
    nodes,
    unchanged: () => nodes.map(({ parentNode }) => parentNode),
  })

  function check() {
    work.check()
    const fixed = nodes.find(({ deletable }) => deletable === false)
    if (fixed) throw failure(msg`节点不允许删除：${fixed.id}`)
    if (graph.nodes.value.some(({ id, parentNode }) => ids.has(parentNode!) && !ids.has(id)))
      throw failure('分组内容已变化，请重新删除', 409)
    if (wires().some(({ deletable }) => deletable === false)) throw failure('节点存在不可删除的连接')
    if (JSON.stringify(ends()) !== wired) throw failure('画布连接已变化，请重新操作', 409)
  }

  check()
  await askToLeave(graph, [...ids], {
    ending,
    signal: work.signal,
    async step(wait) {
      await work.step(wait)
      check()
    },
  })
  untangleStoryboards(graph, ids)
  graph.removeNodes(nodes)
  return { nodeIds: [...ids], edgeIds }
}

/** Deletes nodes for the user, as one step to undo. Where credits would be lost with them, the user is asked first. */
export async function deleteForUser(
  graph: CanvasGraph,
  batch: CanvasHistory['batch'],
  nodes: readonly GraphNode[],
  signal: AbortSignal,
) {
  const ids = canvasTree(graph.nodes.value)
    .withMembers(nodes)
    .map(({ id }) => id)
  const jobs = endingJobs(graph, ids)
  const message = jobs.includes('paid')
    ? translateUi('节点还在生成。现在删除会取消任务，积分不退。')
    : translateUi('还不知道任务是否已经开始。现在删除会取消任务；如果已经开始，积分不退。')
  const costs = jobs.some(job => job !== 'free')
  if (costs && !(await askToDelete({ title: translateUi('删除节点'), message, signal }))) return
  await batch(() => deleteCanvasNodes(graph, nodes, signal, 'any'))
}

export const deleteCommand: CanvasCommand = {
  id: 'delete',
  label: '删除',
  alone: true,
  busyLabel: '删除中…',
  applies: ({ graph }) => graph.getSelectedNodes.value.some(({ deletable }) => deletable !== false),
  run({ graph, history, signal }) {
    const selected = graph.getSelectedNodes.value.filter(({ deletable }) => deletable !== false)
    return deleteForUser(graph, history.batch, selected, signal())
  },
  failed: '删除选中节点失败',
}
