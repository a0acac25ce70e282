import { ElMessage } from 'element-plus'
import { nextTick, reactive, ref, shallowRef, watch, type Ref } from 'vue'
import { failure } from '#contracts/errors'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { mediaDuration, mediaEvent } from '#renderer/canvas/tools/timed-media/media-element'
import { drawVideo } from '#renderer/canvas/tools/video/video-stills'
import { translateUi } from '#renderer/i18n'
import { isCancellation, untilNextRun } from '#renderer/kit'
import { attachVideoSource } from '#renderer/media'
import { loadPoster, posterCache } from './posters.ts'
import { usePlayerActivity } from './use-player-activity.ts'

export type VideoPlayback = ReturnType<typeof useVideoPlayer>

/** How long a player out of view keeps its decoder. */
const RELEASE_MS = 30_000
const POSTER_WIDTH = 640

const unloaded = { ready: false, playing: false, waiting: false, failed: false, moved: false }

/** A video element that holds its file only while somebody can see it, and a poster for the rest of the time. */
export function useVideoPlayer(
  node: GraphNode,
  src: () => string,
  box: Readonly<Ref<HTMLElement | null>>,
  element: Readonly<Ref<HTMLVideoElement | null>>,
) {
  /** `moved`: it has played or sought, so the poster is no longer its picture. `time` outlasts a release. */
  const state = reactive({ ...unloaded, time: 0, duration: 0, volume: 100, muted: false })
  const fullscreen = ref(false)
  const loaded = ref(false)
  const poster = shallowRef('')
  const { inSight, inFront, active, eager, bringIntoView } = usePlayerActivity(node, box, fullscreen)
  const hasMetadata = () => loaded.value && Boolean(element.value?.readyState)
  const currentTime = () => (hasMetadata() ? element.value!.currentTime : state.time)

  watch(
    src,
    address => {
      Object.assign(state, { time: 0, duration: 0 })
      if (!active.value) loaded.value = false // a film that nobody has seen yet gives a black poster
      poster.value = posterCache.get(address) ?? ''
    },
    { immediate: true, flush: 'sync' },
  )
  watch(
    () => inSight.value && !poster.value && src(),
    async address => {
      if (!address) return
      const signal = untilNextRun()
      const url = await loadPoster(address, signal)
      if (url && !signal.aborted) poster.value = url
    },
    { immediate: true },
  )

  watch(eager, now => now && (loaded.value = true), { immediate: true })
  watch([() => loaded.value && src(), element], ([address, video], _, onCleanup) => {
    Object.assign(state, unloaded)
    if (address && video) onCleanup(attachVideoSource(video, address))
  })
  watch(
    () => (active.value ? undefined : inFront.value && !state.failed ? RELEASE_MS : 0),
    (delay, _, onCleanup) => {
      if (delay === undefined || !loaded.value) return
      element.value?.pause()
      const timer = setTimeout(release, delay)
      onCleanup(() => clearTimeout(timer))
    },
  )

  function release() {
    const video = element.value!
    state.time = currentTime()
    if (state.ready && video.videoWidth && (!poster.value || state.time > 0)) {
      const width = Math.min(POSTER_WIDTH, video.videoWidth)
      const height = Math.max(1, Math.round((width * video.videoHeight) / video.videoWidth))
      poster.value = drawVideo(video, { width, height }).toDataURL('image/jpeg', 0.8)
    }
    loaded.value = false
  }

  /** Brings the node into view if need be, and answers when the video can be played and sought. */
  async function load(signal?: AbortSignal) {
    await bringIntoView()
    loaded.value = true
    await nextTick()
    if (state.failed) throw failure('视频读取失败')
    if (!hasMetadata()) await mediaEvent(element.value!, 'loadedmetadata', { signal, failed: '视频读取失败' })
  }

  async function play() {
    loaded.value = true
    await nextTick()
    await element.value?.play()
  }

  function seek(time: number) {
    if (!state.duration) return
    state.time = Math.max(0, Math.min(time, state.duration))
    if (hasMetadata()) element.value!.currentTime = state.time
    else loaded.value = true
  }

  const flags = (values: Partial<typeof state>) => () => Object.assign(state, values)
  const followTime = () => (state.time = currentTime())

  return {
    state,
    poster,
    active,
    loaded,
    fullscreen,
    currentTime,
    load,
    play,
    seek,
    pause: () => element.value?.pause(),
    async retry() {
      loaded.value = false
      await nextTick()
      loaded.value = true
    },
    async toggleFullscreen() {
      loaded.value = true
      const failed = fullscreen.value ? '操作未完成，请重试。' : '无法进入视频全屏'
      await (fullscreen.value ? document.exitFullscreen() : box.value?.requestFullscreen())?.catch(error => {
        if (!isCancellation(error)) ElMessage.error(translateUi(failed))
      })
    },
    /** For `v-on` of the element. */
    events: {
      loadedmetadata({ target }: Event) {
        const video = target as HTMLVideoElement
        state.duration = mediaDuration(video)
        if (state.time > 0 && state.time < state.duration - 0.05) video.currentTime = state.time
        else state.time = 0
      },
      durationchange: ({ target }: Event) =>
        (state.duration = mediaDuration(target as HTMLVideoElement) || state.duration),
      loadeddata: flags({ ready: true, waiting: false }),
      canplay: flags({ ready: true, waiting: false }),
      waiting: flags({ waiting: true }),
      emptied: flags({ ready: false }),
      play: flags({ playing: true }),
      playing: flags({ moved: true, waiting: false }),
      pause: flags({ playing: false, waiting: false }),
      seeked: flags({ moved: true }),
      error: flags({ ...unloaded, failed: true }),
      timeupdate: followTime,
      volumechange({ target }: Event) {
        const { volume, muted } = target as HTMLVideoElement
        Object.assign(state, { volume: Math.round(volume * 100), muted })
      },
    },
  }
}
