/*
 * Gives tests a canvas graph without a page. The graph and the caller's extras are made in the
 * setup of a Vue component whose renderer draws nothing, so injection and scope cleanup work there
 * as in a real component.
 */
import { createRenderer, type RendererOptions } from 'vue'
import { createCanvasGraph, type CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import type { CanvasServices } from '#renderer/canvas/core/services/canvas-services'

export const textNode = (id: string, x = 0, data: object = {}) => ({
  id,
  type: 'remote-textNode',
  position: { x, y: 0 },
  data: {
    handles: [
      { id: 'in', type: 'target', dataType: 'STRING' },
      { id: 'text', type: 'source', dataType: 'STRING' },
    ],
    ...data,
  },
})

/**
 * The handle ids are those that `textNode` declares, so a wire fits any two such nodes.
 */
export const wire = (source: string, target: string) => ({
  id: `${source}-${target}`,
  source,
  target,
  sourceHandle: 'text',
  targetHandle: 'in',
})

/** Draws nothing: a component lives on it without a page. */
const { createApp } = createRenderer({
  createComment: () => ({}),
  insert() {},
  remove() {},
  parentNode: () => null,
  nextSibling: () => null,
} as object as RendererOptions)

/** A canvas in memory, and what a component would make around it. Dispose of it at the end. */
export function openTestGraph<T>(
  nodes: object[],
  setup: (graph: CanvasGraph) => T,
  services: Partial<CanvasServices> = {},
) {
  // Filled by the component's `setup`, which `mount` runs synchronously, so it is set before the
  // return.
  let made!: T & { graph: CanvasGraph }
  const app = createApp({
    setup() {
      const graph = createCanvasGraph(crypto.randomUUID())
      graph.setNodes(nodes as never)
      made = { graph, ...setup(graph) }
      return () => null
    },
  })
  // Has to come before `mount`, since the caller's `setup` may inject these.
  for (const [key, service] of Object.entries(services)) app.provide(key, service)
  app.mount({})
  return { ...made, [Symbol.dispose]: () => app.unmount() }
}
