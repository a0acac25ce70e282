/*
 * Names the file that a node's media points to, for showing and for downloading. Both composables
 * rest on one watcher, which first names the file by its path and then, for a plain workspace
 * path, replaces that with the record from the file service. It asks again whenever the service
 * reports a change of name.
 */
import { computed, shallowRef, toValue, watch, type MaybeRefOrGetter } from 'vue'
import { assetDisplayName, type NamedAsset } from '#contracts/workspace/asset-name'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { downloadName } from '#renderer/canvas/editing/download-nodes'
import { isPlainWorkspacePath } from '#renderer/files'
import { untilNextRun } from '#renderer/kit'

/** What a node's file is called, also after a renaming; by the `fallback` where it has no name of its own. */
export function useFileName(
  media: MaybeRefOrGetter<MediaValue | undefined>,
  fallback: () => string = () => '',
) {
  const file = useNamedFile(media)
  return computed(() => (file.value ? assetDisplayName(file.value, fallback()) : ''))
}

/** Under which name the selected node's file is downloaded. */
export function useDownloadName(node: GraphNode, media: () => MediaValue | undefined) {
  // While the node isn't selected this gives undefined, so no file is looked up or watched for it
  // and the name stays empty.
  const file = useNamedFile(() => (node.selected ? media() : undefined))
  return computed(() => {
    const { url: path, mimeType: mime = '' } = media() ?? {}
    if (!file.value || !path) return ''
    return downloadName({ label: node.data.label ?? '', type: node.type, path, mime }, file.value)
  })
}

function useNamedFile(media: MaybeRefOrGetter<MediaValue | undefined>) {
  const workspaceFiles = useCanvasService('workspaceFiles')
  const file = shallowRef<NamedAsset>()

  watch(
    () => toValue(media)?.url,
    (path, _, onCleanup) => {
      // Set before anything is awaited, so the file of the previous path never lingers under the
      // new one.
      file.value = path ? { path, mime: toValue(media)!.mimeType } : undefined
      if (!path || !isPlainWorkspacePath(path)) return
      const signal = untilNextRun()
      const files = workspaceFiles()
      async function read() {
        const found = await files.stat(path!, signal).catch(() => undefined) // its path names it then
        // A slow answer for an earlier path is dropped here, since its signal is aborted by then.
        if (found && !signal.aborted) file.value = found
      }
      onCleanup(files.watchName(path, read))
      void read()
    },
    { immediate: true },
  )
  return file
}
