import { getCurrentScope, onScopeDispose, watch } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { JsonRecord } from '#contracts/json'
import {
  useCanvasGraph,
  useGraphNodeId,
  type CanvasGraph,
  type GraphConnection,
  type GraphEdge,
  type GraphNode,
} from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'
import { nodeDataFlow, type TargetInputValue } from '#renderer/canvas/core/ports/data-flow'
import type { TypedValue } from '#renderer/canvas/core/ports/typed-values'
import { nextTurn } from '#renderer/page'

/** Moments at which the canvas asks a node's body. Whoever throws refuses: nothing is saved, deleted or copied. */
export type NodeEvents = {
  /**
   * Put what is pending into the node's data. With "reload", the body is about to be built anew; with "close", the
   * whole project is about to go, and all that runs in the page with it.
   */
  save: (reason?: SaveReason) => unknown
  /** Nothing is stopped yet: tell of a job that would end with the node. */
  leave: () => EndingJob | undefined
  /** Stop what runs, let go of files. The node has saved before. */
  delete: () => unknown
  /**
   * Whether the body could go and be made anew, and nobody would notice: nothing runs, is open, plays or is yet to be
   * read in it. Only bodies that answer ever go before their node.
   */
  rest: () => boolean
  /** Open the field for which the node is there: the user wants to write in it. */
  write: () => unknown
  /** Gives fields that the copy's data has in place of the node's own. */
  copy: () => JsonRecord | undefined | Promise<JsonRecord | undefined>
  /** Only true lets the connection into the node be made. */
  canConnect: (connection: GraphConnection, context: ConnectionContext) => boolean
  /** A connection into the node has been made: by the user or an agent, not by opening the canvas or by undo. */
  connect: (connection: GraphConnection) => unknown
}

export type SaveReason = 'reload' | 'close'

/** Whether it could be stopped now at no cost; of one that was "sent", there is no word yet. */
export type EndingJob = 'free' | 'sent' | 'paid'

export type ConnectionContext = {
  sourceNode: GraphNode
  targetNode: GraphNode
  nodes: GraphNode[]
  edges: GraphEdge[]
}

type PortEvents = {
  [name: `input:${string}`]: (values: TargetInputValue[]) => unknown
  [name: `output:${string}`]: (value: TypedValue | undefined) => unknown
}
type Handlers = { [Name in keyof NodeEvents]: Set<NodeEvents[Name]> }
type Emitted<Name extends keyof NodeEvents> = Name extends 'canConnect' | 'rest'
  ? boolean
  : Name extends 'connect' | 'write'
    ? void
    : Name extends 'leave'
      ? EndingJob[]
      : Promise<Name extends 'copy' ? JsonRecord : void>

const allHandlers = perCanvas('nodeEvents', () => new Map<string, Handlers>())

/** In a node's body: its own events. Elsewhere, those of the node that is named. */
export function useNodeEvent(nodeId = useGraphNodeId(), graph = useCanvasGraph()) {
  if (!nodeId) throw failure('请在节点组件中使用 useNodeEvent()，或传入节点 ID')
  return nodeEventsOf(graph, nodeId)
}

export function nodeEventsOf(graph: CanvasGraph, nodeId: string) {
  const byNode = allHandlers(graph)

  /** Ends with the component or scope that subscribes, or by calling the answer. */
  function on<Name extends keyof NodeEvents>(name: Name, handler: NodeEvents[Name]): () => void
  function on<Name extends keyof PortEvents>(name: Name, handler: PortEvents[Name]): () => void
  function on(name: string, handler: (...args: never[]) => unknown) {
    const [direction, portId = ''] = name.split(/:(.*)/s)
    if (direction === 'input' || direction === 'output') {
      const { getTargetValues, getSourceValue } = nodeDataFlow(graph)
      const read = direction === 'input' ? getTargetValues : getSourceValue
      const followed = withoutRings(handler as () => unknown, () => `${nodeId} ${name}`)
      return watch(() => read(nodeId, portId), followed, { deep: true, immediate: true })
    }
    const handlers = byNode.get(nodeId) ?? noHandlers()
    if (!Object.hasOwn(handlers, name)) throw failure(msg`未知节点事件：${name}`)
    byNode.set(nodeId, handlers)
    const set = handlers[name as keyof NodeEvents] as Set<unknown>
    set.add(handler)
    const off = () => {
      set.delete(handler)
      const silent = Object.values(handlers).every(({ size }) => !size)
      if (silent && byNode.get(nodeId) === handlers) byNode.delete(nodeId)
    }
    if (getCurrentScope()) onScopeDispose(off)
    return off
  }

  const run = async (name: 'save' | 'delete', ...reason: [SaveReason?]) => {
    for (const handler of [...(byNode.get(nodeId)?.[name] ?? [])]) await handler(...reason)
  }

  /** Fails when the node or its body was replaced while its handlers ran. */
  const whileSame = async (work: () => Promise<void>, message: string) => {
    const before = [graph.findNode(nodeId), byNode.get(nodeId)]
    await work()
    if (graph.findNode(nodeId) !== before[0] || byNode.get(nodeId) !== before[1]) throw failure(message, 409)
  }

  const emitters = {
    save: (reason?: SaveReason) => (reason ? run('save', reason) : run('save')),
    leave: () => [...(byNode.get(nodeId)?.leave ?? [])].flatMap(handler => handler() ?? []),
    rest: () => {
      const handlers = [...(byNode.get(nodeId)?.rest ?? [])]
      return handlers.length > 0 && handlers.every(handler => handler())
    },
    write: () => byNode.get(nodeId)?.write.forEach(handler => handler()),
    async delete() {
      await whileSame(() => run('save'), '节点已切换，请重新操作')
      await run('delete')
    },
    async copy() {
      const changes: JsonRecord = {}
      await whileSame(async () => {
        for (const handler of [...(byNode.get(nodeId)?.copy ?? [])]) Object.assign(changes, await handler())
      }, '节点已切换，请重新复制')
      return changes
    },
    canConnect: (connection: GraphConnection, context: ConnectionContext) =>
      [...(byNode.get(nodeId)?.canConnect ?? [])].every(handler => handler(connection, context) === true),
    connect: (connection: GraphConnection) =>
      byNode.get(nodeId)?.connect.forEach(handler => handler(connection)),
  }

  /** Handlers run one after another, in the order in which they subscribed. */
  const emit = <Name extends keyof NodeEvents>(name: Name, ...args: Parameters<NodeEvents[Name]>) =>
    (emitters[name] as (...args: unknown[]) => unknown)(...args) as Emitted<Name>

  return { on, emit }
}

/** How often a value may change before the page can draw; the framework stops there too, but only while developing. */
const MOST_CHANGES = 100

/** Connections may run in a ring, where an output that follows its input never comes to rest: it is stopped there. */
function withoutRings(handler: (...args: unknown[]) => unknown, name: () => string) {
  let changes = 0
  return (...args: unknown[]) => {
    if (!changes++) void nextTurn().then(() => (changes = 0))
    if (changes <= MOST_CHANGES) return handler(...args)
    if (changes === MOST_CHANGES + 1) console.warn('节点连接成环，输出停止更新', name())
  }
}

const noHandlers = (): Handlers => ({
  save: new Set(),
  leave: new Set(),
  rest: new Set(),
  write: new Set(),
  delete: new Set(),
  copy: new Set(),
  canConnect: new Set(),
  connect: new Set(),
})
