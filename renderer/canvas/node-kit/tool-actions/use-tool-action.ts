import { nextTick, onScopeDispose } from 'vue'
import { failure } from '#contracts/errors'
import { selectOnly, useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type {
  ActionContext,
  NodeActionHandler,
  VideoAction,
} from '#renderer/canvas/core/services/node-actions'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { showNodes } from '#renderer/canvas/editing/placing/show-nodes'
import { TEXT_ENTRY } from '#renderer/kit'

/** The tools that a node offers to the palette. */
export type ToolActionHandler = NodeActionHandler & {
  /** Whether what the tool works on has loaded; absent, it has. */
  ready?: (id: string) => boolean
  /** Comes once the node is selected. */
  beforeOpen?: (id: string) => unknown
}

/** How many frames a node has to get ready. */
const MOST_FRAMES = 60

export const useCanvasToolActions = () => useCanvasService('canvasToolActions')
export const useVideoActions = () => useCanvasService('canvasVideoActions')

/** In a node's body: the palette can run its tools. The node is selected and in view by then. */
export function useCanvasToolAction(node: GraphNode, handler: ToolActionHandler) {
  const registry = useCanvasToolActions()
  const graph = useCanvasGraph()
  const available = (id: string) => registry.offers(id) && handler.available(id)

  async function run(id: string, context: ActionContext) {
    selectOnly(graph, [node])
    await handler.beforeOpen?.(id)
    await nextTick()
    context.assertCurrent()
    await showNodes(graph, [node.id], { duration: 150 })
    // the palette has given the focus back to a field in which nobody writes now
    document.activeElement?.closest<HTMLElement>(TEXT_ENTRY)?.blur()
    for (let frames = 0; ; frames++) {
      context.assertCurrent()
      if (!available(id)) throw failure('功能暂不可用，请重新选择', 409)
      if (handler.ready?.(id) ?? true) return handler.run(id, context)
      if (frames === MOST_FRAMES) throw failure('资源尚未就绪，请稍后重试', 409)
      await new Promise(requestAnimationFrame)
    }
  }

  onScopeDispose(registry.register(node, { available, run }))
}

/** Of several, the first that has the tool answers. */
export function mergeToolActionHandlers(...handlers: ToolActionHandler[]): Required<ToolActionHandler> {
  const answering = (id: string) => handlers.find(handler => handler.available(id))
  return {
    available: id => answering(id) !== undefined,
    ready: id => answering(id)?.ready?.(id) ?? true,
    beforeOpen: id => answering(id)?.beforeOpen?.(id),
    run: (id, context) => answering(id)?.run(id, context),
  }
}

export type VideoActionHandler = { available: () => boolean; run: (action: VideoAction) => unknown }

/** In the body of a node with a video: its menu offers the four things that can be done to one. */
export function registerNodeVideoAction(node: GraphNode, handler: VideoActionHandler) {
  onScopeDispose(useVideoActions().register(node, handler))
}

export type VideoToolBinding = {
  node: GraphNode
  hasVideo: () => boolean
  busy: () => boolean
  ready: (id: string) => boolean
  capture: () => unknown
  /** Opens the node's tools on that one. */
  open: (operation: Exclude<VideoAction, 'capture'>) => unknown
  /** Makes a generating node in that mode. */
  mode: (mode: 'extend') => unknown
  /** All other tools for videos. It is asked first. */
  extension?: ToolActionHandler
}

/** In the body of a node with a video: its tools in the palette. */
export function useVideoToolActions({ node, hasVideo, busy, ready, extension, ...tools }: VideoToolBinding) {
  const runners: Record<string, () => unknown> = {
    'video:capture': () => tools.capture(),
    'video:extractAudio': () => tools.open('extractAudio'),
    'video:separate': () => tools.open('separate'),
    'video:trim': () => tools.open('trim'),
    'video:extend': () => tools.mode('extend'),
  }
  const own = { available: (id: string) => id in runners, ready, run: (id: string) => runners[id]!() }
  const all = mergeToolActionHandlers(...(extension ? [extension, own] : [own]))
  useCanvasToolAction(node, {
    ...all,
    available: id => id.startsWith('video:') && hasVideo() && !busy() && all.available(id),
  })
}
