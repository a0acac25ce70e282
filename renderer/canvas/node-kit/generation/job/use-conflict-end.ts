import { watch } from 'vue'
import { statusOf } from '#contracts/errors'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import type { GenerationRun } from './use-generation-run.ts'

/** In a node's body: what a conflict over the canvas has stopped is forgotten once the user has ended that, or goes on. */
export function useConflictEnd(run: GenerationRun, goOn = () => {}) {
  watch(useCanvasService('canvasConflict'), isThere => {
    if (isThere || statusOf(run.job.value.failure) !== 409) return
    run.dismiss()
    goOn()
  })
}
