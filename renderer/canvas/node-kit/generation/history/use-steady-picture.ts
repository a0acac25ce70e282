import { shallowRef, watch, type Ref } from 'vue'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useMediaUrl } from '#renderer/canvas/node-kit/media/use-media-url'
import { showNodeErrorNotice } from '#renderer/kit'

/** The address of a node's picture. A new one takes the old one's place when it can be drawn, so that nothing flashes. */
export function useSteadyPicture(
  media: Readonly<Ref<MediaValue | undefined>>,
  ready: Readonly<Ref<boolean>>,
) {
  const next = useMediaUrl(media, { ready, onError: error => showNodeErrorNotice(error, '图片读取失败') })
  const shown = shallowRef('')
  watch([next, media], async ([url, wanted]) => {
    if (!wanted) shown.value = ''
    if (!url) return
    const image = new Image()
    image.src = url
    await image.decode().catch(() => {}) // the node says what is wrong with it
    if (next.value === url) shown.value = url
  })
  return shown
}
