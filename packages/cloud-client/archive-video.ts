/*
 * Finds one video of an archived prompt and hands back a reply a player can use. The id and index
 * are checked first, then the prompt's video list comes from a small cache that all calls of the
 * returned function share, or from the cloud. The cloud's copy is tried before the posted
 * original, and `isVideo` judges each reply, releasing the body of one it turns down. A refused
 * request ends in a failure with 400, 404 or 502.
 */
import { failure } from '#contracts/errors'
import { recordsOf, type JsonRecord } from '#contracts/json'
import { isSocialVideoLink } from '#contracts/media/source-links'
import { discardBody } from '#runtime-core/http/response-body'
import type { CloudFetch, CloudGateway } from './cloud-gateway.ts'
import { fetchPatiently } from './patience.ts'

export type VideoRequest = { method?: string; range?: string; signal?: AbortSignal }
export type ArchiveVideo = (id: string, index: number, request?: VideoRequest) => Promise<Response>

/** A player asks for one video many times over, range by range. */
const RECORD_LIFETIME_MS = 120_000
const MOST_RECORDS = 32

/** The videos of the prompt archive: the service's own copy, or else the original where it was posted. */
export function createArchiveVideo(
  cloud: Pick<CloudGateway, 'origin' | 'json' | 'publicFile'>,
  requestFetch: CloudFetch = fetch,
): ArchiveVideo {
  const records = new Map<string, { time: number; videos: JsonRecord[] }>()

  async function videosOf(id: string, signal?: AbortSignal) {
    const known = records.get(id)
    if (known && Date.now() - known.time <= RECORD_LIFETIME_MS) return known.videos
    const { items } = Object(await cloud.json(`/api/prompts?ids=${id}&limit=1`, { anonymous: true, signal }))
    const videos = recordsOf(recordsOf(items).find(item => String(item.tweet_id) === id)?.videos)
    // A Map iterates in insertion order, so the first key is the one added earliest; reading a
    // record doesn't move it back.
    if (records.size >= MOST_RECORDS) records.delete(records.keys().next().value!)
    records.set(id, { time: Date.now(), videos })
    return videos
  }

  return async (id, index, { method = 'GET', range, signal } = {}) => {
    // Digits alone let the id go unescaped into the query above and the pattern below.
    const valid = /^\d{10,24}$/.test(id) && Number.isInteger(index) && index >= 1 && index <= 20
    if (!valid || (method !== 'GET' && method !== 'HEAD')) throw failure('视频地址无效', 400)
    const video = (await videosOf(id, signal)).find(candidate => candidate.index === index)
    if (!video) throw failure('视频尚未收录', 404)
    const request = { method, headers: new Headers(range ? { range } : {}) }

    // For id 1234567890 and index 2 this accepts `images/1234567890/video_2.mp4`; a record that
    // names some other path goes on to the original.
    if (new RegExp(`^images/${id}/video_${index}\\.(mp4|webm|mov)$`, 'i').test(String(video.local))) {
      const copy = await cloud.publicFile(`/${video.local}`, { ...request, signal })
      if (await isVideo(copy)) return copy
    }
    // `URL.parse` gives null where `new URL` would throw, so a malformed address ends as the 404
    // below.
    const address = URL.parse(String(video.url), cloud.origin)
    if (!address || !isSocialVideoLink(address)) throw failure('原片暂时不可用，请查看原作来源', 404)
    const original = await fetchPatiently(
      requestFetch,
      address,
      { ...request, redirect: 'error', signals: [signal] },
      30_000,
    )
    if (await isVideo(original)) return original
    throw failure('原片暂时无法播放，请查看原作来源', 502)
  }
}

/** Lets go of a reply that is none. A range that the file doesn't have is the player's to hear of. */
async function isVideo(reply: Response) {
  const { ok, status, headers } = reply
  const acceptable = status === 416 || (ok && /^video\//i.test(headers.get('content-type') ?? ''))
  if (!acceptable) await discardBody(reply)
  return acceptable
}
