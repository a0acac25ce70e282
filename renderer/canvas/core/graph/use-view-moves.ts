import { refAutoReset } from '@vueuse/core'
import { watch, type Ref } from 'vue'
import type { CanvasGraph } from './canvas-graph.ts'

/** A wheel turns in steps, and the view rests when none has come for so long. */
const REST_MS = 200

/** Whether the view is being moved or zoomed, by whomever. */
export function useViewMoves({ viewport }: CanvasGraph): Readonly<Ref<boolean>> {
  const moves = refAutoReset(false, REST_MS)
  watch(viewport, () => (moves.value = true), { flush: 'sync' })
  return moves
}
