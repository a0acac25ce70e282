import { nodeOf } from '#contracts/workspace/project-layout'
import { wordsOf } from '#creative-core/storyboard/known-shots'
import type { CanvasMediaSource } from '#creative-core/storyboard/storyboard-assets'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { canvasMediaSources, outputMedia } from '#renderer/canvas/core/ports/media-sources'
import { describeCharacter } from '#renderer/canvas/node-kit/characters/character-nodes'
import type { Character } from '#renderer/characters'
import { translateUi } from '#renderer/i18n'

/** Of several results, only the first is shown by the node that made them, and the others may be other people. */
const FURTHER_RESULT = /-[1-9]\d?\.\w+$/

/** Whether a node that has made a portrait anew still shows that person, and wasn't used for somebody else. */
function stillShows({ name, description = '' }: Character, isFirst: boolean, node: GraphNode) {
  const { label = '', prompt } = node.data
  const unnumbered = (text: string) => text.replace(/ \d+$/, '')
  const tellsOfThem = `${label} ${String(prompt)}`.toLowerCase().includes(name.toLowerCase())
  const kind = findNodeKind(node.type) // none while its plug-in is off
  const isUnnamed = [kind?.name, kind?.label].some(own => own && translateUi(own) === unnumbered(label))
  // their first picture's prompt is their description, and nothing tells with what the others were made
  const [then, now] = [wordsOf(description), wordsOf(describeCharacter(node))]
  const [shared, least] = [then.intersection(now).size, Math.min(then.size, now.size)]
  const hasSamePrompt = then.size > 0 && shared === least
  // "an older baker" isn't somebody else, but "a young queen" is
  const isReworded = isUnnamed && (!isFirst || 2 * shared >= least)
  return tellsOfThem || hasSamePrompt || isReworded
}

/**
 * The canvas's media by the names that people know: a picture of a character is called after them, with a number where
 * there are several.
 */
export function namedMedia(nodes: readonly GraphNode[], characters: readonly Character[]) {
  const names = new Map(
    characters.flatMap(({ name, images }) =>
      images.map(({ path }, index) => [path, images.length > 1 ? `${name} ${index + 1}` : name]),
    ),
  )
  const byId = new Map(nodes.map(node => [node.id, node]))
  const portraits = characters.flatMap(character =>
    character.images.map(({ path }, index) => ({ character, path, index })),
  )
  // one that its node has made anew is still theirs, unless the saved one lies beside it; whom a prompt describes goes first
  for (const { character, path, index } of portraits.toSorted((one, other) => one.index - other.index)) {
    const maker = FURTHER_RESULT.test(path) ? undefined : byId.get(nodeOf(path) ?? '')
    const url = outputMedia(maker)?.url
    if (!maker || !url || nodeOf(url) !== maker.id || names.has(url)) continue
    const isSaved = (node: GraphNode) =>
      outputMedia(node)?.url === path && node.data.copiedWith === maker.data.copiedWith
    if (stillShows(character, index === 0, maker) && !nodes.some(isSaved)) names.set(url, names.get(path)!)
  }
  const sources = canvasMediaSources(nodes).map(source => ({
    ...source,
    label: source.label.replace(/\.(png|jpe?g|webp|gif|avif)$/i, ''),
  }))
  const inFamily = (label: string, { copiedWith = '' }: CanvasMediaSource) => `${copiedWith} ${label}`
  const taken = new Set(sources.map(source => inFamily(source.label, source)))
  return sources.map((source): CanvasMediaSource => {
    const name = names.size && names.get(outputMedia(byId.get(source.nodeId), source.handle)?.url ?? '')
    // two of one name couldn't be told apart
    if (!name || taken.has(inFamily(name, source))) return source
    taken.add(inFamily(name, source))
    return { ...source, label: name, nodeLabel: source.label }
  })
}
