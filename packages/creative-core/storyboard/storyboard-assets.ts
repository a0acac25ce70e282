import { wordsOf } from './known-shots.ts'
import type { StoryboardAssetKind, StoryboardReference } from './storyboard-document.ts'

/** An output on the canvas that gives a picture, a video or a sound. */
export type CanvasMediaSource = {
  nodeId: string
  handle: string
  type: 'IMAGE' | 'VIDEO' | 'AUDIO'
  label: string
  /** By this it is found as well. */
  nodeLabel?: string
  /** The same in all nodes that were copied at once; begins with that of their originals. */
  copiedWith?: string
}

export type MediaIndex = ReturnType<typeof indexMediaSources>

const TAG = /(?<=^|\s)[a-z]{2,6}-\d+(?=\s|$)/i
const tagOf = (text: string) => TAG.exec(text)?.[0].toUpperCase()
/** Several pictures of one character are numbered: "Anna 1" and "Anna 2" are both Anna. */
const NUMBERED = /^(.*\S)\s+\d+$/
const roles: Record<string, StoryboardAssetKind> = { CHR: 'character', SCN: 'scene', PRP: 'prop' }

/**
 * Made once for all shots, which look media up by node, by name and by tag. Where several have a name, those are meant
 * that were copied together with the board, or else what the original of the board means by it.
 */
export function indexMediaSources(all: readonly CanvasMediaSource[], copiedWith?: string) {
  const byNode = Map.groupBy(all, ({ nodeId }) => nodeId)
  const byCopy = Map.groupBy(all, source => source.copiedWith)
  const circles = [...withOriginals(copiedWith).map(copy => byCopy.get(copy) ?? []), all].map(namesOf)
  const find = ({ nodeId, handle }: Pick<StoryboardReference, 'nodeId' | 'handle'>) =>
    byNode.get(nodeId)?.find(source => !handle || source.handle === handle)
  /** Without number or tag. */
  function nameOf(reference: StoryboardReference) {
    const label = find(reference)?.label.replace(TAG, '').trim() ?? ''
    return NUMBERED.exec(label)?.[1] ?? label
  }
  return {
    all,
    find,
    nameOf,
    /** Whether a text speaks of it, by that name. */
    isNamed: (reference: StoryboardReference, text: string) => speaksOf(text, nameOf(reference)),
    /** All that a name stands for; nothing where it could be one or another. */
    named(name: string) {
      for (const find of circles) {
        const found = find(name)
        if (found) return found
      }
      return []
    },
  }
}

/** Al isn't in "also", May not in "it may rain", and 红 not in 红色. */
const speaksOf = (text: string, name: string) =>
  name.length > 1 &&
  text.includes(name) &&
  (/\p{sc=Han}/u.test(name) || wordsOf(name).isSubsetOf(wordsOf(text)))

/** The mark of a copy, then those of what it is a copy of. What was never copied has none. */
function withOriginals(copiedWith?: string): (string | undefined)[] {
  if (!copiedWith) return [undefined]
  return [copiedWith, ...withOriginals(copiedWith.slice(0, Math.max(0, copiedWith.lastIndexOf('/'))))]
}

/** Finds all that a name stands for: none where it could be one or another, and nothing where nobody has it. */
function namesOf(sources: readonly CanvasMediaSource[]) {
  const byLabel = Map.groupBy(sources, ({ label }) => label.toLowerCase())
  const byNodeLabel = Map.groupBy(sources, ({ nodeLabel }) => nodeLabel?.toLowerCase())
  const byCharacter = Map.groupBy(sources, ({ label }) => NUMBERED.exec(label)?.[1]!.toLowerCase())
  const byTag = Map.groupBy(sources, ({ label, nodeLabel = label }) => tagOf(nodeLabel))
  const onlyOne = (found: CanvasMediaSource[]) => (found.length === 1 ? found : [])
  function numbered(name: string) {
    const found = byCharacter.get(name)
    if (!found) return
    const labels = new Set(found.map(({ label }) => label.toLowerCase()))
    return labels.size === found.length ? found : []
  }
  return (name: string) => {
    const tag = tagOf(name)
    const wanted = name.toLowerCase()
    const exact = byLabel.get(wanted) ?? byNodeLabel.get(wanted)
    if (exact) return onlyOne(exact)
    if (!tag) return numbered(wanted)
    const bare = name.replace(TAG, '').replace(/\s+/g, ' ').trim().toLowerCase()
    const found = new Set([...(byTag.get(tag) ?? []), ...(byLabel.get(bare) ?? [])])
    return found.size ? onlyOne([...found]) : numbered(bare)
  }
}

/** A name that fits no media, or several, is missing. */
export function matchStoryboardAssets(assets: string, media: MediaIndex) {
  const matches: StoryboardReference[] = []
  const missing: string[] = []
  for (const name of assets
    .split(/[,，、;；\r\n]/)
    .map(name => name.trim())
    .filter(Boolean)) {
    const found = media.named(name)
    const role = roles[tagOf(name)?.slice(0, 3) ?? ''] ?? 'other'
    matches.push(...found.map(({ nodeId, handle }) => ({ nodeId, handle, role })))
    if (!found.length) missing.push(name)
  }
  return { matches, missing }
}
