import type { Ref } from 'vue'
import type { CleanupCanvas } from '#creative-core/canvas-cleanup'
import type { CanvasSaving } from '#renderer/canvas/editing/saving/use-canvas-saving'

/** A project's open canvases: one is in front, the others stay alive behind it. */
export type OpenCanvases = {
  /** The path of the one in front. */
  shown: Readonly<Ref<string>>
  show: (path: string) => Promise<void>
  openBehind: (path: string) => Promise<void>
  /** Of one that is open. */
  createCanvasCopy: (path: string, signal?: AbortSignal) => ReturnType<CanvasSaving['createCanvasCopy']>
  flushSave: (whilePaused: () => unknown) => Promise<void>
  saveAll: () => Promise<void>
  isOpen: (path: string) => boolean
  notice: () => string | undefined
  isBusy: () => boolean
  /** The revision that the open canvases' own saves have made of one that was seen. */
  latestRevision: (seen: string) => string
  moved: (path: string, target: string) => void
  discardAll: () => void
  close: (path: string) => void
  retainedNodes: () => CleanupCanvas[]
}
