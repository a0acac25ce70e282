import type { CanvasNode, CanvasPoint } from './canvas-records.ts'

type TreeNode = Pick<CanvasNode, 'id' | 'position' | 'parentNode'>

/** The groups around a node, the nearest first. Ends where one is missing, or where they go in a circle. */
export function findGroupsAround<T extends TreeNode>(node: T, find: (id: string) => T | undefined) {
  const found = new Set<T>([node])
  for (let at = node; at.parentNode;) {
    const group = find(at.parentNode)
    if (!group || found.has(group)) break
    found.add(group)
    at = group
  }
  return [...found].slice(1)
}

/** The position on the canvas itself, through all groups around the node. */
export function positionWithin(node: TreeNode, groups: readonly TreeNode[]): CanvasPoint {
  const total = { x: 0, y: 0 }
  for (const { position } of [node, ...groups]) {
    total.x += finite(position?.x)
    total.y += finite(position?.y)
  }
  return total
}

/** How nodes lie in groups, and those in others. Ask anew once nodes have come, gone or changed groups. */
export function canvasTree<T extends TreeNode>(nodes: readonly T[]) {
  const byId = new Map(nodes.map(node => [node.id, node]))
  const byGroup = Map.groupBy(nodes, ({ parentNode }) => parentNode ?? '')
  const membersOf = ({ id }: T) => byGroup.get(id) ?? []

  const groupsAround = (node: T) => findGroupsAround(node, id => byId.get(id))
  const positionOf = (node: T) => positionWithin(node, groupsAround(node))

  /** Without the nodes that lie in others of them. */
  function topLevel(some: readonly T[]) {
    const all = new Set(some)
    return [...all].filter(node => !groupsAround(node).some(group => all.has(group)))
  }

  /** With all that lies in them, each group before its members. */
  function withMembers(some: readonly T[]) {
    const found = new Set<T>()
    const visit = (node: T) => {
      if (found.has(node)) return
      found.add(node)
      membersOf(node).forEach(visit)
    }
    topLevel(some).forEach(visit)
    some.forEach(visit) // those in a circle
    return [...found]
  }

  return { membersOf, groupsAround, positionOf, topLevel, withMembers }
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
