import { nextTick, watch } from 'vue'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { untilNextRun } from '#renderer/kit'
import { storedMediaPixels, storeMediaPixels } from './media-size.ts'

/** Keeps the size of a node's picture with the node: measured once for each file, and forgotten with it. */
export function useImagePixels(node: GraphNode, url: () => string | undefined) {
  const workspaceFiles = useCanvasService('workspaceFiles')
  watch(
    url,
    async (address, before) => {
      if (before) delete node.data.mediaPixels
      const signal = untilNextRun()
      await nextTick() // whoever gave the picture may know its size
      if (!address || signal.aborted || storedMediaPixels(node.data)) return
      const size = await workspaceFiles()
        .readImageSize(address, signal)
        .catch(() => undefined) // the node shows what is wrong with its picture
      if (size && !signal.aborted) storeMediaPixels(node.data, size)
    },
    { immediate: true, flush: 'sync' },
  )
}
