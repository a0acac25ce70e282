import { shallowRef, toValue, watch, type MaybeRefOrGetter } from 'vue'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { isPlainWorkspacePath } from '#renderer/files'
import { untilNextRun } from '#renderer/kit'
import { previewUrl } from '#renderer/media'

export type MediaUrlOptions = {
  /** A small picture with at most this many pixels to a side, in place of the file itself. */
  preview?: 320 | 1024
  /** Nothing is asked for until then. */
  ready?: MaybeRefOrGetter<boolean>
  onError?: (error: unknown) => void
}

/** The address at which the page can show a node's media; empty until it is known. Follows changes of the file. */
export function useMediaUrl(
  media: MaybeRefOrGetter<MediaValue | undefined>,
  { preview, ready = true, onError = () => {} }: MediaUrlOptions = {},
) {
  const workspaceFiles = useCanvasService('workspaceFiles')
  const url = shallowRef('')
  const fileChanges = shallowRef(0)

  watch(
    () => [toValue(ready) ? toValue(media)?.url : '', toValue(media)?.mimeType, fileChanges.value] as const,
    async ([address, mimeType], before, onCleanup) => {
      if (address !== before?.[0]) url.value = ''
      if (!address) return
      if (!isPlainWorkspacePath(address)) {
        url.value = preview ? previewUrl(address, preview) : address
        return
      }
      const signal = untilNextRun()
      try {
        const files = workspaceFiles()
        onCleanup(files.watchUrl(address, () => fileChanges.value++))
        const acquired = preview
          ? files.acquirePreviewUrl(address, mimeType, preview)
          : files.acquireUrl(address)
        onCleanup(acquired.release)
        const known = await acquired.url
        if (!signal.aborted) url.value = known
      } catch (error) {
        if (!signal.aborted) onError(error)
      }
    },
    { immediate: true },
  )
  return url
}
