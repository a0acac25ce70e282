import { ElMessage } from 'element-plus'
import { nextTick, onScopeDispose, ref, shallowRef } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { canvasMediaPath } from '#creative-core/canvas-media'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { isGroup, membersAsRead } from '#renderer/canvas/core/groups/group-frames'
import { waitForNodeBody } from '#renderer/canvas/core/node/node-bodies'
import { nodeDisplayLabel } from '#renderer/canvas/core/node/node-label'
import { nodeDataFlow } from '#renderer/canvas/core/ports/data-flow'
import { beginCanvasWork, type CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { canvasNodeTools } from '#renderer/canvas/node-kit/functions/node-tools'
import { openJobOf } from '#renderer/canvas/node-kit/generation/job/open-job'
import { orderNotes } from '#renderer/canvas/node-kit/generation/order-notes'
import { translateUi } from '#renderer/i18n'
import { showErrorToast } from '#renderer/kit'
import { laterOrders, placeOrders, type AgreedOrder } from './place-orders.ts'

/** What a node answers that is asked for its settings; `issue` and `referenceMismatch` say what keeps it from beginning. */
type Quoted = { estimate?: { points?: number } | null; issue?: string; referenceMismatch?: string | null }
/** A node, and another whose result it refers to, which is being made or yet to be; by their names. */
type Waiting = { node: string; source: string }
export type BatchQuestion = {
  points: number
  /** How many nodes have their results already, and keep them. */
  kept: number
  replaces: boolean
  /** Nodes that can't begin yet. */
  waiting: readonly Waiting[]
  /** Nodes that begin by themselves, once another has been made anew. */
  later: readonly Waiting[]
  /** What else to know, with the name of the node. */
  notes: readonly { node: string; note: string }[]
  answer: (agreed: boolean) => void
}

/** What waits for what, in one sentence. */
export function waitingText(waiting: readonly Waiting[]) {
  const { node, source } = waiting[0]!
  return waiting.length > 1
    ? msg`${waiting.length} 个节点要等其他节点有结果后才能生成，例如“${node}”要等“${source}”。`
    : msg`“${node}”要等“${source}”有结果后才能生成。`
}

export function laterText(later: readonly Waiting[]) {
  const { node, source } = later[0]!
  return later.length > 1
    ? msg`${later.length} 个节点会等所引用的新结果完成后再生成，例如“${node}”会等“${source}”。`
    : msg`“${node}”会等“${source}”的新结果完成后再生成。`
}

/**
 * Generates with all nodes that can, those in groups too, after one confirmation of what they cost together. Nobody
 * pays again for what is finished while something else is missing.
 */
export function useBatchGeneration(chosen: () => readonly GraphNode[]) {
  const graph = useCanvasGraph()
  const batch = useCanvasService('batchCanvasHistory')
  const canvasSignal = useCanvasService('canvasOperationSignal')
  const tools = canvasNodeTools(graph)
  const { getTargetValues, feeds } = nodeDataFlow(graph)
  const later = laterOrders(graph)
  const generating = ref(false)
  /** The sum that the user is being asked about. */
  const question = shallowRef<BatchQuestion>()
  let gone = false
  onScopeDispose(() => {
    gone = true
    question.value?.answer(false)
  })

  /** Hidden nodes have no functions, so their groups open first. */
  async function listFunctions(roots: readonly GraphNode[], work: CanvasWork) {
    const nodes = membersAsRead(graph.nodes.value, roots)
    const collapsed = nodes.filter(node => isGroup(node) && node.data.collapsed === true)
    if (collapsed.length) await batch(() => collapsed.forEach(({ data }) => (data.collapsed = false)))
    await nextTick()
    await work.step(Promise.allSettled(nodes.map(({ id }) => waitForNodeBody(graph, id, work.signal))))
    const ids = nodes.map(({ id }) => id)
    return [...tools.list(ids, ['node:generateImage', 'node:generateVideo'])]
  }

  /** 0 where nothing is left to make, as in a finished remake. */
  async function priceOf(nodeId: string, work: CanvasWork) {
    const call = tools.call({ nodeId, name: 'node:getConfig', args: { quote: true } }, work.signal)
    const { estimate, issue, referenceMismatch } = (await work.step(call)) as Quoted
    const points = estimate?.points ?? NaN
    if (points >= 0 && points < Infinity) return points
    const node = graph.findNode(nodeId)!
    const name = nodeDisplayLabel(node)
    const reason = issue || referenceMismatch
    if (reason) throw failure(msg`“${name}”还不能生成：${reason}`)
    if (!String(node.data.prompt ?? '').trim()) throw failure(msg`“${name}”还没有提示词`)
    throw failure(msg`“${name}”的预计积分暂不可用，请稍后重试`, 503)
  }

  const nameOf = (id: string) => nodeDisplayLabel(graph.findNode(id)!)
  /** Pictures, films and sounds; texts are read before each order. */
  const missingSource = (id: string) =>
    getTargetValues(id, 'in').find(({ value, dataType }) => value === undefined && dataType !== 'STRING')
  const waitingFor = (id: string): Waiting[] => {
    const missing = missingSource(id)
    return missing ? [{ node: nameOf(id), source: nameOf(missing.source) }] : []
  }

  async function generateAll(roots: readonly GraphNode[], work: CanvasWork) {
    const listed = (await listFunctions(roots, work)).map(({ nodeId, name }) => {
      const node = graph.findNode(nodeId)!
      const kind = name === 'node:generateVideo' ? 'video' : 'image'
      const done = canvasMediaPath(node.data.outputs, kind) !== ''
      return { nodeId, name, runs: openJobOf(node) !== undefined || later.has(nodeId), done }
    })
    const idle = listed.filter(({ runs }) => !runs)
    const missing = idle.filter(({ done }) => !done)
    const wanted = missing.length ? missing : idle
    const waiting = wanted.flatMap(({ nodeId }) => waitingFor(nodeId))
    const able = wanted.filter(({ nodeId }) => !missingSource(nodeId))
    if (waiting.length && !able.length) throw failure(waitingText(waiting))
    if (!able.length)
      return void ElMessage.info(
        translateUi(listed.length ? '节点正在生成，请等待完成' : '分组里没有可生成的节点'),
      )
    const priced: ((typeof able)[number] & { points: number })[] = []
    for (const one of able) priced.push({ ...one, points: await priceOf(one.nodeId, work) })
    if (gone) return
    const functions = priced.filter(({ points }) => points > 0)
    if (!functions.length) return void ElMessage.info(translateUi('所选内容都已生成，没有需要重新生成的'))
    const isRenewed = (id: string) =>
      openJobOf(graph.findNode(id)!) !== undefined || functions.some(({ nodeId }) => nodeId === id)
    const orders = functions.map(({ nodeId, name, points }): AgreedOrder => {
      const sources = new Set(getTargetValues(nodeId, 'in').map(({ source }) => source))
      // in a circle, each takes what is there
      const renewed = [...sources].filter(source => isRenewed(source) && !feeds(nodeId, source))
      return { nodeId, name, points, sources: renewed }
    })

    const { promise: agreed, resolve: answer } = Promise.withResolvers<boolean>()
    question.value = {
      points: orders.reduce((sum, { points }) => sum + points, 0),
      kept: idle.length - wanted.length,
      replaces: !missing.length,
      waiting,
      later: orders.flatMap(({ nodeId, sources: [source] }) =>
        source === undefined ? [] : [{ node: nameOf(nodeId), source: nameOf(source) }],
      ),
      notes: orders.flatMap(({ nodeId }) =>
        orderNotes(graph, graph.findNode(nodeId)!).map(note => ({ node: nameOf(nodeId), note })),
      ),
      answer,
    }
    if (!(await agreed.finally(() => (question.value = undefined)))) return
    work.check()
    await placeOrders(graph, beginCanvasWork(graph, [canvasSignal()]), orders)
  }

  return {
    generating,
    question,
    async generate() {
      const roots = [...chosen()]
      generating.value = true
      try {
        // what was confirmed is ordered, also when the user has turned to other nodes by then
        await generateAll(roots, beginCanvasWork(graph, [canvasSignal()], { nodes: roots }))
      } catch (error) {
        showErrorToast(error, '整组生成失败')
      } finally {
        generating.value = false
      }
    },
  }
}
