import { computed, shallowRef, watch } from 'vue'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import {
  knownMediaSize,
  storedMediaPixels,
  storeMediaPixels,
  videoFrameSize,
} from '#renderer/canvas/node-kit/media/media-size'

/** How large a node draws its video: by its pixels, kept with the node, and until they are known by its poster. */
export function useVideoSize({ data }: GraphNode, url: () => string | undefined) {
  const proportion = shallowRef<Size>()
  watch(
    url,
    (_, before) => {
      proportion.value = undefined
      if (before) delete data.mediaPixels
    },
    { flush: 'sync' },
  )
  const pixels = computed(() => (url() ? storedMediaPixels(data) : undefined))
  return {
    proportion,
    pixels,
    frame: computed(() => {
      const size = url() ? (pixels.value ?? proportion.value ?? knownMediaSize(data)) : undefined
      return size && videoFrameSize(size)
    }),
    measured: (size: Size) => storeMediaPixels(data, size),
  }
}
