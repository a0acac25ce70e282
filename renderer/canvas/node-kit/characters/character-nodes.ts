/*
 * Reads characters and their pictures out of canvas nodes. Everything starts from a node's loosely
 * typed data, so each value is checked or trimmed before use, and what is missing comes out as
 * undefined or an empty string. Groups marked as characters are gathered with the pictures of
 * their members, by way of the same reader that serves single nodes.
 */
import { isRecord, trimmed } from '#contracts/json'
import { canvasTree } from '#creative-core/canvas-groups'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { isGroup } from '#renderer/canvas/core/groups/group-frames'
import type { CharacterImage } from '#renderer/characters'

type Holder = Pick<GraphNode, 'type' | 'data'>

export const isImageNode = ({ type, data }: Holder) =>
  type === 'remote-imageNode' ||
  type === 'remote-imageGenerationNode' ||
  data.outputs?.image?.dataType === 'IMAGE'

/** The picture that a node holds. */
export function nodeImageFile(node: Holder): CharacterImage | undefined {
  // False for a node of another kind, which the record check below turns down together with
  // missing values.
  const value: unknown = isImageNode(node) && node.data.outputs?.image?.value
  if (!isRecord(value) || !trimmed(value.url)) return undefined
  const mime = trimmed(value.mimeType)
  return { path: trimmed(value.url), ...(mime && { mime }) }
}

/** The nodes' pictures, each once. */
export function picturesOf(nodes: readonly Holder[]) {
  const pictures = nodes.flatMap(node => nodeImageFile(node) ?? [])
  // The first of several equal paths stays, so a, b, a gives a, b in the order of the nodes.
  return pictures.filter(({ path }, index) => pictures.findIndex(other => other.path === path) === index)
}

/** Nothing where the node has only a name that a machine made. */
export function suggestCharacterName(node: Holder) {
  const file = nodeImageFile(node)?.path.split('/').at(-1) ?? ''
  // The user's label goes before the file name, which loses its last extension: "a/cat.v2.png"
  // gives "cat.v2".
  const own = trimmed(node.data.label) || file.replace(/\.[^.]*$/, '')
  // A label may be a file name too. Only picture extensions go, so "Anna 2.0" stays whole.
  const name = own.replace(/\.(png|jpe?g|webp|gif|avif|bmp|heic)$/i, '')
  // Sixteen or more hex digits and dashes with nothing else, as in a UUID, count as machine-made.
  // A short "decade" remains a name.
  return /^([\da-f-]{16,}$|library-|ref-)/i.test(name) ? '' : name
}

export const describeCharacter = ({ data }: Holder) => trimmed(data.prompt).slice(0, 500)

/** Groups that are marked as a character, and aren't in the library yet. */
export function collectCharacterGroups(nodes: readonly GraphNode[]) {
  const about = ({ data }: GraphNode) => (isRecord(data.characterAsset) ? data.characterAsset : {})
  return nodes
    .filter(node => isGroup(node) && node.data.assetKind === 'character' && about(node).indexed !== true)
    .map(group => ({
      group,
      name: trimmed(about(group).name) || trimmed(group.data.label),
      description: trimmed(about(group).description),
      createdAt: trimmed(about(group).createdAt),
      images: picturesOf(canvasTree(nodes).withMembers([group])),
    }))
}
