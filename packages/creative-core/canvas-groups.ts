import type { CanvasNode, CanvasPoint } from './canvas-document.ts'

/** The position on the canvas itself, through all groups around the node. */
export function canvasNodePosition(node: CanvasNode, nodes: readonly CanvasNode[]): CanvasPoint {
  const total = { x: 0, y: 0 }
  const visited = new Set<CanvasNode>()
  for (let at: CanvasNode | undefined = node; at && !visited.has(at);) {
    visited.add(at)
    total.x += finite(at.position?.x)
    total.y += finite(at.position?.y)
    const parent: unknown = at.parentNode
    at = parent ? nodes.find(other => other.id === parent) : undefined
  }
  return total
}

/** Nodes whose group is missing or, through other groups, lies in the node itself: their ids. */
export function brokenParents(nodes: readonly CanvasNode[]): string[] {
  const children = nodes.filter(({ parentNode }) => (parentNode ?? '') !== '')
  if (!children.length) return []
  const ids = new Set<unknown>(nodes.map(({ id }) => id))
  const broken = new Set(children.filter(({ parentNode }) => !ids.has(parentNode)).map(({ id }) => id))

  const parents = new Map(children.map(({ id, parentNode }) => [id, parentNode!]))
  const reached = new Set<string>()
  for (const start of parents.keys()) {
    const chain: string[] = []
    let id = start
    while (parents.has(id) && !reached.has(id)) {
      reached.add(id)
      chain.push(id)
      id = parents.get(id)!
    }
    const circle = chain.indexOf(id)
    if (circle >= 0) for (const member of chain.slice(circle)) broken.add(member)
  }
  return [...broken]
}

function finite(value: unknown) {
  return Number.isFinite(value) ? (value as number) : 0
}
