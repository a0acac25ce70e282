import { onScopeDispose } from 'vue'
import { failure } from '#contracts/errors'
import { useCanvasGraph, type CanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { workInScope } from '#renderer/scope'
import { useCanvasService } from './use-canvas-service.ts'

export type CanvasWorkOptions = {
  /** Nodes that must stay the very same objects on the canvas. */
  nodes?: readonly GraphNode[]
  /** Read now and at each check; the work ends when it gives another JSON text. Such as a source's output. */
  unchanged?: () => unknown
  /** Told when a node or what was read has changed. */
  message?: string
  /** The caller's own way to stop the work. */
  signal?: AbortSignal
}

/** A piece of work that takes time while the user goes on working. */
export type CanvasWork = {
  /** Aborts with the canvas, the component that began the work, or the caller's signal. */
  signal: AbortSignal
  /** Waits for a result, then checks. */
  step: <T>(result: PromiseLike<T>) => Promise<T>
  /** Fails unless the world is still the one in which the work began. Comes before each change. */
  check: () => void
}

/**
 * Begins work in a component of a canvas. After every wait the account, the project, the canvas or the node may be
 * another: `step` notices it, and nothing lands in the wrong place.
 */
export function useCanvasWork(): (options?: CanvasWorkOptions) => CanvasWork {
  const graph = useCanvasGraph()
  const canvasSignal = useCanvasService('canvasOperationSignal')
  const component = new AbortController()
  onScopeDispose(() => component.abort())
  return options => beginCanvasWork(graph, [component.signal, canvasSignal()], options)
}

/** Begins work for code that belongs to no component. */
export function beginCanvasWork(
  graph: CanvasGraph,
  signals: readonly (AbortSignal | undefined)[],
  { nodes = [], unchanged, message = '节点已变化，请重新操作', signal: own }: CanvasWorkOptions = {},
): CanvasWork {
  const signal = AbortSignal.any([...signals, own].filter(each => each !== undefined))
  const scope = workInScope()
  const before = JSON.stringify(unchanged?.())
  const check = () => {
    signal.throwIfAborted()
    const same = nodes.every(node => graph.findNode(node.id) === node)
    if (!same || JSON.stringify(unchanged?.()) !== before) throw failure(message, 409)
  }
  check()
  return {
    signal,
    check,
    async step(result) {
      const value = await scope.step(result)
      check()
      return value
    },
  }
}
