import { LRUCache } from 'lru-cache'
import type { ObjectDirective } from 'vue'
import { videoPlaybackUrl } from './media-urls.ts'
import { unloadMedia } from './unload-media.ts'

/** The address that did better than the first choice, for each video that needed another. */
const fallbacks = new LRUCache<string, string>({ max: 256 })

/**
 * Lets an element play a video: the file itself where the window can decode it, else the server's copy, from the same
 * moment on. The element's listeners hear `loadedmetadata` only with a picture, and `error` only when nothing is left to
 * try. The answer empties the element, which gives back its decoder and its connection.
 */
export function attachVideoSource(video: HTMLVideoElement, source: string) {
  const choices = [...new Set([videoPlaybackUrl(source), videoPlaybackUrl(source, true), source])]
  let current = Math.max(0, choices.indexOf(fallbacks.get(source) ?? ''))
  let interrupted: { time: number; playing: boolean } | undefined

  function tryNext(event: Event) {
    const next = choices[current + 1]
    const lostConnection = video.error?.code === MediaError.MEDIA_ERR_NETWORK // no copy helps there
    if (!next || (lostConnection && next !== source)) {
      fallbacks.delete(source)
      return false
    }
    event.stopImmediatePropagation()
    interrupted ??= { time: video.currentTime, playing: !video.paused }
    current++
    fallbacks.set(source, next)
    video.src = next
    return true
  }

  function checkPicture(event: Event) {
    // of a picture that it can't decode the window says nothing, and plays the sound alone
    if (!video.videoWidth) {
      if (tryNext(event)) return
      event.stopImmediatePropagation()
      video.pause()
      return void video.dispatchEvent(new Event('error'))
    }
    if (interrupted?.time) video.currentTime = interrupted.time
    if (interrupted?.playing) video.play().catch(() => undefined) // it stays paused, and shows that
    interrupted = undefined
  }

  const attached = new AbortController()
  const first = { capture: true, signal: attached.signal }
  video.addEventListener('error', tryNext, first)
  video.addEventListener('loadedmetadata', checkPicture, first)
  video.src = choices[current]!

  return () => {
    attached.abort()
    unloadMedia(video)
  }
}

const attachedTo = new WeakMap<HTMLVideoElement, () => void>()

function show(video: HTMLVideoElement, source?: string) {
  attachedTo.get(video)?.()
  if (source) attachedTo.set(video, attachVideoSource(video, source))
  else attachedTo.delete(video)
}

/** Shows a film in a template, in place of `:src`. */
export const vVideoSource: ObjectDirective<HTMLVideoElement, string | undefined> = {
  mounted: (video, { value }) => show(video, value),
  updated: (video, { value, oldValue }) => void (value !== oldValue && show(video, value)),
  beforeUnmount: video => show(video),
}
