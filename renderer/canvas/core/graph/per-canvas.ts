import type { CanvasGraph } from './canvas-graph.ts'

/**
 * Something that each canvas has one of, made when first asked for. It hangs on the graph under a name that all code
 * of the page can reach it by, plug-ins too.
 */
export function perCanvas<T>(name: string, create: (graph: CanvasGraph) => T) {
  const key = Symbol.for(`quorvex.${name}`)
  return (graph: CanvasGraph): T => {
    const holder = graph as unknown as Record<symbol, T | undefined>
    return (holder[key] ??= create(graph))
  }
}
