import { nextTick, onScopeDispose, ref, type Ref } from 'vue'
import { normalizeCanvasDocument, type CanvasDocument } from '#creative-core/canvas-document'
import type { CanvasGraph } from '#renderer/canvas/graph/canvas-graph'
import type { CanvasSnapshot, WorkspaceFileClient } from '#renderer/shell'
import { showCanvas } from './show-canvas.ts'

export type OpenCanvasOptions = {
  graph: CanvasGraph
  files: () => WorkspaceFileClient
  /** Set once all of the canvas is there; history and saving begin then. */
  canvasId: Ref<string>
  /** Told of the canvas right before it is shown. */
  loaded: (snapshot: CanvasSnapshot) => void
}

/** Reads canvases from their files into the graph. Each canvas has a signal that aborts what was begun on it. */
export function useOpenCanvas({ graph, files, canvasId, loaded }: OpenCanvasOptions) {
  const loadError = ref<unknown>()
  let operations = new AbortController()
  onScopeDispose(() => operations.abort(new Error('画布已关闭')))

  async function open(path: string) {
    operations.abort(new Error('画布已重新加载，本次画布调用已停止'))
    const { signal } = (operations = new AbortController())
    loadError.value = undefined
    try {
      const snapshot = await files().readSnapshot(path, undefined, signal)
      signal.throwIfAborted()
      const canvas = forOpening(normalizeCanvasDocument(snapshot!.canvas))
      canvasId.value = ''
      loaded({ canvas, revision: snapshot!.revision })
      showCanvas(graph, canvas)
      await graph.setViewport(canvas.viewport)
      await nextTick()
      if (!signal.aborted) canvasId.value = path
    } catch (error) {
      if (!signal.aborted) loadError.value = error
    }
  }

  return { open, loadError, signal: () => operations.signal }
}

/** An export that ran when the app ended isn't running any more. */
function forOpening(canvas: CanvasDocument) {
  for (const node of canvas.nodes) delete node.data?.exportProgress
  return canvas
}
