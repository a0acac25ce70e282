/*
 * Builds what a plug-in's node component works with: the node kit's context, extended by a preview
 * state, the generation client and file helpers for the node's folder. The node's type, looked up
 * in the graph, supplies the ports and the icon that the plug-in does not pass itself. One
 * `previewReady` serves both the node's props and the file urls, so the two agree on when previews
 * may load.
 */
import { computed, type Component, type MaybeRefOrGetter, type Ref } from 'vue'
import { useCanvasGraph, useGraphNodeId } from '#renderer/canvas/core/graph/canvas-graph'
import { declaredPorts, pluginKinds } from '#renderer/canvas/core/kinds/plugin-kinds'
import { newNodeAssetPath } from '#renderer/canvas/core/node/node-asset-paths'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { retainNodeMedia } from '#renderer/canvas/node-kit/intake/library-files'
import type { MediaKind } from '#renderer/canvas/node-kit/media/media-kinds'
import { useFileName } from '#renderer/canvas/node-kit/media/use-file-name'
import { useMediaUrl } from '#renderer/canvas/node-kit/media/use-media-url'
import { usePreviewReady } from '#renderer/canvas/node-kit/media/use-preview-ready'
import { useNodeContext, type NodeContextOptions } from '#renderer/canvas/node-kit/node-context'
import { guardWorkspaceFileClient } from '#renderer/files'
import { useGenerationClient } from '#renderer/generation'
import { withLength } from '#renderer/media'

/** The context of a plug-in's node: that of our own, and what our own import when they need it. */
export function usePluginContext({ icon, ...options }: NodeContextOptions & { icon?: Component } = {}) {
  // Read once at setup. A node that the graph does not find gets an empty type.
  const type = useCanvasGraph().findNode(useGraphNodeId())?.type ?? ''
  const context = useNodeContext({ ...options, handles: options.handles ?? declaredPorts(type) })
  const previewReady = usePreviewReady(context.node)
  return {
    ...context,
    previewReady,
    nodeProps: computed(() => ({
      ...context.nodeProps.value,
      previewReady: previewReady.value,
      icon: icon ?? pluginKinds.bodies.get(type)?.icon,
    })),
    ai: useGenerationClient(),
    files: useNodeFiles(context.id, previewReady),
  }
}

function useNodeFiles(nodeId: string, ready: Readonly<Ref<boolean>>) {
  const workspaceFiles = useCanvasService('workspaceFiles')
  const directory = useCanvasService('workspaceDirectory')
  // Keyed by the `File` object, not by its content: two objects with the same bytes get a path
  // each. An entry goes when its file is no longer referenced.
  const paths = new WeakMap<File, string>()

  // Service and directory are read at each call, so every operation has a client guarded for the
  // directory of that moment.
  const getWorkspaceFiles = () => guardWorkspaceFileClient(workspaceFiles(), directory())

  return {
    getWorkspaceFiles,
    useFileName,
    // There are two preview sizes: 320 gives 320, any other size such as 500 gives 1024, and 0 or
    // none asks for no preview.
    useFileUrl: (
      media: MaybeRefOrGetter<MediaValue | undefined>,
      onError?: (error: unknown) => void,
      size?: number,
    ) => useMediaUrl(media, { ready, onError, preview: size ? (size === 320 ? 320 : 1024) : undefined }),

    /** Stores a file in the node's folder, and gives its path. A second try with the same file leaves no second copy. */
    async uploadFile(file: File, onProgress?: (percent: number) => void, signal?: AbortSignal) {
      const files = getWorkspaceFiles()
      const tried = paths.get(file)
      const path = tried ?? newNodeAssetPath(nodeId, file.name)
      // Noted before the write, so a try that fails still leaves its path for the next one.
      paths.set(file, path)
      // A first try has no earlier path and skips the lookup. A second one looks the path up: if
      // the file is there, nothing is written; if the lookup fails for whatever reason, the file
      // is written again to the same path.
      const arrived = tried && (await files.stat(path, signal).catch(() => undefined))
      if (!arrived) await files.write(path, await withLength(file, signal), true, signal, onProgress)
      return path
    },

    retainMedia: (path: string, kind: MediaKind, signal?: AbortSignal, mimeType?: string) =>
      retainNodeMedia(getWorkspaceFiles(), nodeId, { path, kind, mimeType }, signal),

    /** Leaves them where they are, as `retainNodeFiles` says: undo may bring the node back. */
    async removeNodeFiles() {},
  }
}
