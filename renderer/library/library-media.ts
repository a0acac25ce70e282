import { addressOf } from '#contracts/api/address'
import { libraryApi, type LibraryImage, type LibraryVideo, type LibraryWork } from '#contracts/api/library'

export type LibraryMedia =
  | { type: 'image'; sources: string[] }
  | { type: 'video'; sources: string[]; poster?: string }
  /** A clip that can't be played here; its poster leads to it. */
  | { type: 'video-link'; sources: string[] }

/** All that a work shows: its images, then its clips. */
export function libraryMediaList(work: LibraryWork): LibraryMedia[] {
  const images = (work.images ?? []).map(image => ({
    type: 'image' as const,
    sources: libraryImageSources(image),
  }))
  const videos = (work.videos ?? []).map((video): LibraryMedia => {
    const sources = playableSources(work, video)
    const poster = libraryPoster(work, video)
    return sources.length
      ? { type: 'video', sources, poster }
      : { type: 'video-link', sources: distinct([poster]) }
  })
  return [...images, ...videos]
}

/** What a work's card shows: a still, and the clip that plays under the pointer. */
export function libraryCardMedia(work: LibraryWork) {
  const [video] = work.videos ?? []
  const [image] = work.images ?? []
  const playable = (work.videos ?? []).map(clip => playableSources(work, clip))
  return {
    full: distinct([video && libraryPoster(work, video), ...(image ? libraryImageSources(image) : [])]),
    video: playable.find(sources => sources.length) ?? [],
  }
}

export function libraryAssetUrl(path?: string | null) {
  if (!path) return undefined
  return /^https?:\/\//i.test(path) ? path : `./${path.replace(/^\/+/, '')}`
}

export const libraryImageSources = ({ local, url }: LibraryImage) =>
  distinct([libraryAssetUrl(local), libraryAssetUrl(url)])

const libraryVideoSources = ({ local, url }: LibraryVideo) =>
  distinct([local, url].filter(path => isVideo.test(path ?? '')).map(libraryAssetUrl))

function libraryPoster(work: LibraryWork, { poster, url }: LibraryVideo) {
  if (poster) {
    // These posters were drawn anew under their old names.
    const redrawn = /^images\/\d+\/video_\d+\.jpg$/.test(poster)
    return libraryAssetUrl(poster) + (redrawn ? '?v=archive-poster-1' : '')
  }
  if (isImage.test(url ?? '')) return libraryAssetUrl(url)
  const [image] = work.images ?? []
  return image && libraryImageSources(image)[0]
}

/** The desktop's server has the archive's clips itself. */
function playableSources({ tweet_id: id }: LibraryWork, video: LibraryVideo) {
  const { index } = video
  const isArchived = window.quorDesktop && /^\d+$/.test(id) && Number.isInteger(index)
  return isArchived ? [addressOf(libraryApi.video, { id, index: index! })] : libraryVideoSources(video)
}

const isVideo = /\.(mp4|m4v|mov|webm)(\?|$)/i
const isImage = /\.(jpe?g|png|webp|gif|avif)(\?|$)/i

const distinct = (addresses: (string | undefined)[]) => [
  ...new Set(addresses.filter((address): address is string => Boolean(address))),
]
