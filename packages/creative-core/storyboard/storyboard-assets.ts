import type { StoryboardAssetKind, StoryboardReference } from './storyboard-document.ts'

/** An output on the canvas that gives a picture, a video or a sound. */
export type CanvasMediaSource = {
  nodeId: string
  handle: string
  type: 'IMAGE' | 'VIDEO' | 'AUDIO'
  label: string
  /** By this it is found as well. */
  nodeLabel?: string
}

export type MediaIndex = ReturnType<typeof indexMediaSources>

const TAG = /(?<=^|\s)[a-z]{2,6}-\d+(?=\s|$)/i
const tagOf = (text: string) => TAG.exec(text)?.[0].toUpperCase()
const roles: Record<string, StoryboardAssetKind> = { CHR: 'character', SCN: 'scene', PRP: 'prop' }

/** Made once for all shots, which look media up by node, by name and by tag. */
export function indexMediaSources(all: readonly CanvasMediaSource[]) {
  const byNode = Map.groupBy(all, ({ nodeId }) => nodeId)
  const byLabel = Map.groupBy(all, ({ label }) => label.toLowerCase())
  const byNodeLabel = Map.groupBy(all, ({ nodeLabel }) => nodeLabel?.toLowerCase())
  const byTag = Map.groupBy(all, ({ label, nodeLabel = label }) => tagOf(nodeLabel))
  return {
    all,
    find: ({ nodeId, handle }: Pick<StoryboardReference, 'nodeId' | 'handle'>) =>
      byNode.get(nodeId)?.find(source => !handle || source.handle === handle),
    named(name: string) {
      const tag = tagOf(name)
      const exact = byLabel.get(name.toLowerCase()) ?? byNodeLabel.get(name.toLowerCase())
      if (exact || !tag) return exact ?? []
      const bare = name.replace(TAG, '').replace(/\s+/g, ' ').trim().toLowerCase()
      return [...new Set([...(byTag.get(tag) ?? []), ...(byLabel.get(bare) ?? [])])]
    },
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
    const [found, other] = media.named(name)
    const role = roles[tagOf(name)?.slice(0, 3) ?? ''] ?? 'other'
    if (found && !other) matches.push({ nodeId: found.nodeId, handle: found.handle, role })
    else missing.push(name)
  }
  return { matches, missing }
}
