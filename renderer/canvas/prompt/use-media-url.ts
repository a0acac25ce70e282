import { shallowRef, toValue, watch, type MaybeRefOrGetter } from 'vue'
import type { MediaValue } from '#renderer/canvas/ports/typed-values'
import { useCanvasService } from '#renderer/canvas/services/use-canvas-service'
import { isPlainWorkspacePath, previewUrl } from '#renderer/shell'

export type MediaUrlOptions = {
  /** The longer side of a small picture of it, in place of the file itself. */
  preview?: 320
  onError?: (error: unknown) => void
}

/** The address at which the page can show a node's media; empty until it is known. */
export function useMediaUrl(
  media: MaybeRefOrGetter<MediaValue | undefined>,
  { preview, onError = () => {} }: MediaUrlOptions = {},
) {
  const files = useCanvasService('workspaceFiles')
  const url = shallowRef('')
  watch(
    () => [toValue(media)?.url, toValue(media)?.mimeType] as const,
    async ([address, mimeType], _, onCleanup) => {
      url.value = ''
      if (!address) return
      if (!files || !isPlainWorkspacePath(address)) {
        url.value = preview ? previewUrl(address, preview) : address
        return
      }
      let current = true
      onCleanup(() => (current = false))
      try {
        const client = files()
        const lease = preview
          ? client.acquirePreviewUrl(address, mimeType, preview)
          : client.acquireUrl(address)
        onCleanup(lease.release)
        const known = await lease.url
        if (current) url.value = known
      } catch (error) {
        if (current) onError(error)
      }
    },
    { immediate: true },
  )
  return url
}
