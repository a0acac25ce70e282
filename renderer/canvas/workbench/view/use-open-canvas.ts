import { nextTick, onScopeDispose, ref } from 'vue'
import {
  normalizeCanvasDocument,
  type CanvasDocument,
  type CanvasViewport,
} from '#creative-core/canvas-document'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { loadKindBody } from '#renderer/canvas/core/kinds/kind-bodies'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import type { CanvasSnapshot, WorkspaceFileClient } from '#renderer/files'
import { showInPortions } from './show-in-portions.ts'
import { upgradeNodes } from './upgrade-nodes.ts'

const LONGEST_READ_MS = 120_000

export type OpenCanvasOptions = {
  graph: CanvasGraph
  files: () => WorkspaceFileClient
  /** Where the user left this canvas; the file's own viewport if absent. */
  lastViewport: () => CanvasViewport | undefined
  /** Told once all of the canvas is there; history and saving begin then. */
  loaded: (snapshot: CanvasSnapshot) => void
}

/** Reads a canvas from its file into the graph. */
export function useOpenCanvas(path: string, { graph, files, lastViewport, loaded }: OpenCanvasOptions) {
  const isOpen = ref(false)
  const operations = new AbortController()
  const { signal } = operations
  onScopeDispose(() => operations.abort(new DOMException('画布已关闭', 'AbortError')))

  async function open() {
    const limit = AbortSignal.any([signal, AbortSignal.timeout(LONGEST_READ_MS)])
    const { canvas: stored, revision } = (await files().readSnapshot(path, undefined, limit))!
    const canvas = forOpening(normalizeCanvasDocument(stored))
    // with their code there, nodes are drawn once; those whose code doesn't come say so themselves
    const types = [...new Set(canvas.nodes.map(({ type }) => type))]
    await Promise.allSettled(types.filter(type => !findNodeKind(type)?.lazy).map(loadKindBody))
    signal.throwIfAborted()
    await graph.setViewport(lastViewport() ?? canvas.viewport)
    await showInPortions(graph, canvas, signal)
    loaded({ canvas, revision })
    await nextTick()
    signal.throwIfAborted()
    isOpen.value = true
  }
  const opened = open()
  opened.catch(() => undefined) // whoever has asked for the canvas is told

  return {
    opened,
    isOpen,
    /** Aborts what was begun on this canvas when it closes. */
    signal,
  }
}

function forOpening(canvas: CanvasDocument) {
  upgradeNodes(canvas.nodes)
  // an export that ran when the app ended isn't running any more
  for (const node of canvas.nodes) delete node.data?.exportProgress
  return canvas
}
