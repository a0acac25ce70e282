/*
 * Turns reference-style links and pictures into ordinary ones. Definitions at the top level of the
 * tree are gathered by label first; then a copy of the tree is built without them, in which a
 * reference with a known label carries its address itself.
 */
import type { DefinitionNode, ParsedNode, SyntaxTree } from 'vue-stream-markdown'

/** Makes links and pictures of `[text][label]` and `![text][label]`, for which the renderer draws nothing. */
export function resolveReferences(tree: SyntaxTree): SyntaxTree {
  const definitions = new Map<string, DefinitionNode>()
  // Walked from the end, so that of two definitions with the same label the first in the text
  // wins.
  for (const node of tree.children.toReversed())
    if (node.type === 'definition') definitions.set(node.identifier, node)

  function resolve(node: ParsedNode): ParsedNode {
    const inner = 'children' in node && { children: (node.children as ParsedNode[]).map(resolve) }
    const isReference = node.type === 'linkReference' || node.type === 'imageReference'
    const target = isReference && definitions.get(node.identifier)
    const type = node.type === 'linkReference' ? 'link' : 'image'
    // A reference without a definition keeps its type, and its children are resolved all the same.
    return { ...node, ...inner, ...(target && { type, url: target.url, title: target.title }) } as ParsedNode
  }

  if (!definitions.size) return tree
  return { ...tree, children: tree.children.filter(({ type }) => type !== 'definition').map(resolve) }
}
