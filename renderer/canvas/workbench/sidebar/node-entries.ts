import { canvasTree } from '#creative-core/canvas-groups'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { nodeKindOf } from '#renderer/canvas/core/kinds/node-kind-of'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'

type ListedNode = Pick<GraphNode, 'id' | 'type' | 'position' | 'parentNode' | 'hidden' | 'data'>
export type NodeFilter = {
  text: string
  /** As `nodeKindOf` has it; empty for all. */
  kind: string
  /** 0 for all. */
  rating: number
}

const KIND_LABELS: Record<string, string> = {
  text: '文本',
  image: '图片',
  video: '视频',
  audio: '音频',
  director: '导演台',
  storyboard: '分镜',
  group: '分组',
}

/** A translation key. A plug-in's type is a kind of its own. */
export const kindLabel = (kind: string) =>
  Object.hasOwn(KIND_LABELS, kind) ? KIND_LABELS[kind]! : (findNodeKind(kind)?.label ?? '其他节点')

/** 1 to 5 stars, 0 for none. */
export const nodeRating = ({ data: { rating } }: Pick<GraphNode, 'data'>) =>
  Number.isInteger(rating) && Number(rating) >= 1 && Number(rating) <= 5 ? Number(rating) : 0

/**
 * The nodes to list, each group before what lies in it. A node that is looked for shows the groups around it, folded
 * or not. `describe` gives all the words by which a node can be found.
 */
export function nodeEntries<T extends ListedNode>(
  nodes: readonly T[],
  { text, kind, rating }: NodeFilter,
  folded: ReadonlySet<string>,
  describe: (node: T) => string,
): { node: T; depth: number }[] {
  const visible = nodes.filter(({ hidden }) => !hidden)
  const { membersOf, groupsAround } = canvasTree(visible)
  const words = text.trim().toLocaleLowerCase()
  const looking = Boolean(words || kind || rating)
  const wanted = visible.filter(
    node =>
      (!kind || kind === nodeKindOf(node.type)) &&
      (!rating || rating === nodeRating(node)) &&
      describe(node).toLocaleLowerCase().includes(words),
  )
  const shown = new Set(looking ? wanted.flatMap(node => [node, ...groupsAround(node)]) : visible)

  const walk = (node: T, depth: number): { node: T; depth: number }[] => {
    const open = looking || !folded.has(node.id)
    const below = open ? membersOf(node).flatMap(member => walk(member, depth + 1)) : []
    return shown.has(node) ? [{ node, depth }, ...below] : []
  }
  return visible.filter(node => !groupsAround(node).length).flatMap(node => walk(node, 0))
}
