import Hls, { type HlsConfig } from 'hls.js/light'
import type { Playback } from '#contracts/api/library'
import { unloadMedia } from '#renderer/media'

type Stream = NonNullable<Playback['adaptive']>

const PLAYLIST_TYPE = 'application/vnd.apple.mpegurl'
/** By itself the player tries for half a minute before it gives a piece up. The film's file is quicker than that. */
const ONE_RETRY = { maxNumRetry: 1, retryDelayMs: 300, maxRetryDelayMs: 300 }
const SETTINGS: Partial<HlsConfig> = {
  startLevel: -1,
  testBandwidth: false,
  abrEwmaDefaultEstimate: 8_000_000,
  abrEwmaDefaultEstimateMax: 8_000_000,
  abrBandWidthFactor: 1,
  abrBandWidthUpFactor: 0.9,
  capLevelToPlayerSize: false,
  maxBufferLength: 4,
  maxMaxBufferLength: 60,
  backBufferLength: 4,
  lowLatencyMode: false,
  fragLoadPolicy: {
    default: {
      maxTimeToFirstByteMs: 10_000,
      maxLoadTimeMs: 120_000,
      timeoutRetry: ONE_RETRY,
      errorRetry: ONE_RETRY,
    },
  },
}

/** Plays a film in the element until the signal aborts: as a stream where it has one, else, or after that fails, its file. */
export function playFilm(video: HTMLVideoElement, source: string, playback: Playback, signal: AbortSignal) {
  const { adaptive, fallback = source } = playback
  const play = () => void (signal.aborted || document.hidden || video.play().catch(() => undefined)) // its button stays

  function load(address: string, mode: string, ready: () => void) {
    video.dataset.playback = mode
    video.addEventListener('loadedmetadata', ready, { once: true, signal })
    video.src = address
  }

  function stream(from: Stream) {
    const broken = new AbortController()
    const lasting = { signal: AbortSignal.any([signal, broken.signal]) }
    const hls = new Hls(SETTINGS)
    const playlists = localPlaylists(from)
    let begun = false
    lasting.signal.addEventListener('abort', () => {
      hls.destroy()
      playlists.forEach(URL.revokeObjectURL)
    })
    hls.on(Hls.Events.MANIFEST_PARSED, () => {
      begun = true
      play()
    })
    hls.on(Hls.Events.ERROR, (_event, { fatal }) => {
      if (!fatal) return
      const [time, playing] = [video.currentTime, !begun || !video.paused]
      broken.abort()
      load(fallback, 'progressive', () => {
        if (time > 0 && time < video.duration) video.currentTime = time
        if (playing) play()
      })
    })
    const loadOn = () => hls.startLoad(video.currentTime)
    video.addEventListener('pause', () => hls.stopLoad(), lasting)
    video.addEventListener('seeking', loadOn, lasting)
    video.addEventListener('play', () => (hls.config.maxBufferLength = 30), lasting)
    video.addEventListener('play', loadOn, lasting)
    video.dataset.playback = 'adaptive'
    hls.loadSource(playlists[0]!)
    hls.attachMedia(video)
  }

  if (adaptive && Hls.isSupported()) stream(adaptive)
  else if (adaptive && video.canPlayType(PLAYLIST_TYPE)) load(adaptive.master, 'adaptive-native', play)
  else load(fallback, 'progressive', play)

  document.addEventListener('visibilitychange', () => document.hidden && video.pause(), { signal })
  signal.addEventListener('abort', () => unloadMedia(video))
}

/** Object addresses of the master playlist and its variant, from the texts at hand: the first request is for a piece. */
function localPlaylists({ master, manifest, low }: Stream) {
  const masterAddress = new URL(master, location.origin)
  const lowAddress = new URL('low/index.m3u8', masterAddress)
  const absolute = (text: string, base: URL) =>
    text.replace(/^[^#\s].*$/gm, line => new URL(line.trim(), base).href)
  const hold = (text: string) => URL.createObjectURL(new Blob([text], { type: PLAYLIST_TYPE }))
  const variant = hold(absolute(low, lowAddress))
  return [hold(absolute(manifest, masterAddress).replaceAll(lowAddress.href, variant)), variant]
}
