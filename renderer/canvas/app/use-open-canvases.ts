import { computed, nextTick, ref } from 'vue'
import { failure } from '#contracts/errors'
import type { CleanupCanvas } from '#creative-core/canvas-cleanup'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import type { CanvasLook } from '#renderer/canvas/core/graph/canvas-records'
import type { CanvasSaving } from '#renderer/canvas/editing/saving/use-canvas-saving'

/** The view of one open canvas. */
export type CanvasViewHandle = {
  runtimeKey: string
  /** Settles once all of the canvas is there, or can't be read. */
  opened: Promise<void>
  /** Its id is empty until all of it is there. */
  canvas: OpenCanvas
  /** What its file would hold now, and how often that has changed. */
  look: () => CanvasLook
  changes: number
  /** All nodes that it shows or could bring back. */
  retainedNodes: () => CleanupCanvas['nodes']
  /** Told to the user already; empty while all is well. */
  notice: string
  /** Something waits for its file to keep still. */
  saveBusy: boolean
  flushSave: CanvasSaving['flushSave']
  cancelSave: () => void
  latestRevision: (seen: string) => string
  createCanvasCopy: CanvasSaving['createCanvasCopy']
}

/**
 * The project's open canvases. One is in front; the others stay alive behind it, with their undo and the work that
 * runs on them. `views` are those of `open`, in any order.
 */
export function useOpenCanvases(views: () => readonly CanvasViewHandle[]) {
  const open = ref<{ key: string; path: string }[]>([])
  const front = ref('')
  const shown = computed(() => open.value.find(({ key }) => key === front.value)?.path ?? '')
  const viewOf = (wanted: string) => views().find(({ runtimeKey }) => runtimeKey === wanted)

  /** Resolves once the canvas can be worked on. One that can't be read leaves what was shown before. */
  async function openCanvas(path: string, { inFront }: { inFront: boolean }) {
    const before = front.value
    let canvas = open.value.find(candidate => candidate.path === path)
    if (!canvas) open.value.push((canvas = { key: crypto.randomUUID(), path }))
    const { key } = canvas
    if (inFront) front.value = key
    try {
      await nextTick()
      await viewOf(key)?.opened
    } catch (error) {
      if (front.value === key) front.value = before
      open.value = open.value.filter(candidate => candidate.key !== key)
      throw error
    }
  }

  /** With `whilePaused`, all canvases are saved and keep still while it runs. */
  async function flushSave(whilePaused: () => unknown) {
    const heldByAll = views().reduce<() => unknown>((inner, view) => () => view.flushSave(inner), whilePaused)
    await heldByAll()
  }

  /** Before the user leaves. What can't be saved comes to the front. */
  async function saveAll() {
    const failures = new Map<string, unknown>()
    const save = (view: CanvasViewHandle) =>
      view.flushSave(undefined, undefined, 'close').catch(error => void failures.set(view.runtimeKey, error))
    await Promise.all(views().map(save))
    if (!failures.size) return
    if (!failures.has(front.value)) front.value = failures.keys().next().value!
    throw failures.get(front.value)
  }

  return {
    open,
    front,
    shown,
    views,
    show: (path: string) => openCanvas(path, { inFront: true }),
    /** For work that the user needn't watch. */
    openBehind: (path: string) => openCanvas(path, { inFront: false }),
    flushSave,
    saveAll,
    isOpen: (path: string) => open.value.some(canvas => canvas.path === path),
    /** What the canvas in front says of its saving. */
    notice: () => viewOf(front.value)?.notice,
    isBusy: () => views().some(({ saveBusy }) => saveBusy),
    discardAll: () => views().forEach(view => view.cancelSave()),
    latestRevision: (seen: string) => views().reduce((revision, view) => view.latestRevision(revision), seen),
    createCanvasCopy(path: string, signal?: AbortSignal) {
      const view = views().find(({ canvas }) => canvas.id() === path)
      if (!view) throw failure('画布尚未就绪', 409)
      return view.createCanvasCopy(signal)
    },
    /** Its file has another name now. */
    moved(path: string, target: string) {
      for (const canvas of open.value) if (canvas.path === path) canvas.path = target
    },
    /** Its file is gone. */
    close(path: string) {
      const closed = open.value.find(canvas => canvas.path === path)
      if (!closed) return
      viewOf(closed.key)?.cancelSave()
      open.value = open.value.filter(canvas => canvas !== closed)
    },
    /** The nodes whose files are in use, also those that only an undo could bring back. */
    retainedNodes: (): CleanupCanvas[] =>
      open.value.flatMap(({ key, path }) => {
        const nodes = viewOf(key)?.retainedNodes()
        return nodes ? [{ path, nodes }] : []
      }),
  }
}
