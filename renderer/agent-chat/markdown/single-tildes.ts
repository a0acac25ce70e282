import type { ParsedNode, SyntaxTree } from 'vue-stream-markdown'

/** Only two tildes strike words out. One stands in ranges, as in "0~3 s, 3~8 s", and the parser would take it, too. */
export function keepSingleTildes(tree: SyntaxTree): SyntaxTree {
  return { ...tree, children: tree.children.flatMap(keep) as SyntaxTree['children'] }
}

const TILDE = { type: 'text', value: '~' } as ParsedNode

function keep(node: ParsedNode): ParsedNode[] {
  if (!('children' in node)) return [node]
  const children = (node.children as ParsedNode[]).flatMap(keep)
  const [from, inner] = [node, node.children[0]].map(part => part?.position?.start.offset)
  if (node.type === 'delete' && inner === from! + 1) return [TILDE, ...children, TILDE]
  return [{ ...node, children } as ParsedNode]
}
