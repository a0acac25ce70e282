import { sameJson } from '#contracts/json'
import { storyboardClips } from './storyboard-clips.ts'
import type { AsideVideo, StoryboardDocument } from './storyboard-document.ts'

/**
 * Gives each clip of an edited board its own video. One that shows other shots, as the route or the segments have
 * changed, is kept aside, and found again once they are what they were: it may be paid for.
 */
export function matchVideos(
  before: StoryboardDocument,
  board: StoryboardDocument,
): Pick<StoryboardDocument, 'videos' | 'asideVideos'> {
  const shown = new Map(storyboardClips(before, 'video').map(({ key, shots }) => [key, idsOf(shots)]))
  const present = new Set(idsOf(board.shots))
  const bound = Object.entries(board.videos).map(([key, entry]): AsideVideo => {
    return { ...entry, shots: entry.shots ?? shown.get(key) ?? [key] }
  })
  const all = [...bound, ...board.asideVideos].filter(({ shots }) => present.has(shots[0]!))

  const isSameRoute = before.settings.route === board.settings.route
  const videos: StoryboardDocument['videos'] = {}
  for (const { key, shots } of storyboardClips(board, 'video')) {
    const own = all.filter(video => video.shots[0] === key)
    const found =
      (isSameRoute && own.find(video => bound.includes(video))) ||
      own.find(video => sameJson(video.shots, idsOf(shots)))
    if (found) videos[key] = found
  }
  const used = new Set<StoryboardDocument['videos'][string]>(Object.values(videos))
  return { videos, asideVideos: all.filter(video => !used.has(video)) }
}

const idsOf = (shots: readonly { id: string }[]) => shots.map(({ id }) => id)
