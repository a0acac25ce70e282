/*
 * Exchanges the project paths in a video request for addresses, looking them all up at once, and
 * brings the other fields into the form the service is sent. If one lookup fails, the whole call
 * fails.
 */
import type { MediaReference, VideoRequest } from './generation-requests.ts'

type Kind = 'image' | 'other'

/** What an order and its estimate have in common. `addressOf` gives a project file an address for the service. */
export async function prepareVideoOrder(
  request: VideoRequest,
  addressOf: (path: string, kind: Kind) => Promise<string>,
) {
  // Web addresses pass unchanged, in upper case too; other paths go to `addressOf`, as images
  // unless told otherwise.
  const resolve = async (path: string, kind: Kind = 'image') =>
    /^https?:/i.test(path) ? path : addressOf(path, kind)
  const one = async (reference?: MediaReference) => reference && resolve(reference.path)
  // An empty list becomes undefined, and the addresses keep the order of the references.
  const list = async (references: MediaReference[] = [], kind?: Kind) =>
    references.length ? Promise.all(references.map(({ path }) => resolve(path, kind))) : undefined

  const { mode, keyframes = [], referenceVoices, voice } = request
  const [firstFrame, lastFrame, images, videos, audios, frames] = await Promise.all([
    one(request.firstFrame),
    one(request.lastFrame),
    list(request.images),
    list(request.videos, 'other'),
    list(request.audios, 'other'),
    Promise.all(
      keyframes.map(async ({ image, timestamp_s }) => ({
        image: { url: await resolve(image.url) },
        timestamp_s,
      })),
    ),
  ])
  // Fields with `||` lose empty strings and false, while `seed`, `generateAudio` and `cameraFixed`
  // pass as given, so a seed of 0 survives. A `mode` that is a list is sent as "image".
  return {
    model: request.modelId,
    providerId: request.providerId,
    prompt: request.prompt,
    mode: Array.isArray(mode) ? 'image' : mode || 'text',
    duration: request.duration,
    resolution: request.resolution || undefined,
    ratio: request.ratio || undefined,
    generateAudio: request.generateAudio,
    creativeMode: request.creativeMode || undefined,
    seed: request.seed,
    outputFormat: request.outputFormat || undefined,
    cameraFixed: request.cameraFixed,
    returnLastFrame: request.returnLastFrame || undefined,
    webSearch: request.webSearch || undefined,
    rawPrompt: request.rawPrompt || undefined,
    firstFrame,
    lastFrame,
    image: firstFrame ?? (mode === 'singleImage' ? images?.[0] : undefined),
    images,
    videos,
    audios,
    referenceVoices: referenceVoices?.length ? referenceVoices : voice ? [voice] : undefined,
    keyframes: frames.length ? frames : undefined,
  }
}
