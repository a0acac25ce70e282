import type { ParsedNode, SyntaxTree } from 'vue-stream-markdown'

/**
 * Leaves diagrams that may show pictures as code: the diagram library fetches those itself, from wherever a model says.
 * Only the data of a shape names one ("img"), in a notation that can also spell letters with a backslash.
 */
export function withoutPictureDiagrams(tree: SyntaxTree) {
  tree.children.forEach(visit)
  return tree
}

function visit(node: ParsedNode) {
  if (node.type === 'code' && node.lang === 'mermaid' && /@\{[^]*(img|\\)/i.test(node.value))
    node.lang = 'text'
  if ('children' in node) (node.children as ParsedNode[]).forEach(visit)
}
