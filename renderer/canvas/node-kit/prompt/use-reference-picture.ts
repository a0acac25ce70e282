import { computed, ref, shallowRef, watch } from 'vue'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useMediaUrl } from '#renderer/canvas/node-kit/media/use-media-url'
import { translateUi } from '#renderer/i18n'

const POSTER_EDGE = 96

/** What a reference's card shows: the small copy of an image or video, its own file when there is none, or why not. */
export function useReferencePicture(media: () => MediaValue | undefined) {
  const error = shallowRef<unknown>()
  const useFile = ref(false)
  /** A frame of a video that has no small copy. */
  const poster = ref('')
  watch(
    () => [media()?.url, media()?.mimeType],
    () => {
      error.value = undefined
      useFile.value = false
      poster.value = ''
    },
  )

  const small = useMediaUrl(media, { preview: 320, onError: () => (useFile.value = true) })
  const file = useMediaUrl(() => (useFile.value ? media() : undefined), {
    onError: reason => (error.value = reason),
  })
  const url = computed(() => (error.value ? '' : useFile.value ? file.value : small.value))
  const isVideo = computed(() =>
    Boolean(media()?.mimeType.startsWith('video/') && !/[?&]preview=1\b/.test(url.value)),
  )

  function fail() {
    if (!useFile.value) useFile.value = true
    else error.value = new Error(translateUi(isVideo.value ? '无法预览该视频' : '无法预览该图片'))
  }

  function capture(video: HTMLVideoElement) {
    const { videoWidth: width, videoHeight: height } = video
    if (!width || !height || video.currentSrc !== new URL(url.value, location.href).href) return
    const scale = POSTER_EDGE / Math.max(width, height)
    const canvas = document.createElement('canvas')
    canvas.width = Math.max(1, Math.round(width * scale))
    canvas.height = Math.max(1, Math.round(height * scale))
    canvas.getContext('2d')!.drawImage(video, 0, 0, canvas.width, canvas.height)
    poster.value = canvas.toDataURL('image/webp')
  }

  return {
    url,
    isVideo,
    error,
    fail,
    capture,
    /** A picture for the prompt's tag; empty while there is none. */
    avatar: computed(() => (isVideo.value ? poster.value : url.value)),
  }
}
