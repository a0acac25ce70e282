import { refAutoReset } from '@vueuse/core'
import { watch, type Ref } from 'vue'
import { perCanvas } from './per-canvas.ts'

/** A wheel turns in steps, and the view rests when none has come for so long. */
const REST_MS = 200

/** Whether the view is being moved or zoomed, by whomever. */
export const useViewMoves = perCanvas('viewMoves', ({ viewport }): Readonly<Ref<boolean>> => {
  const moves = refAutoReset(false, REST_MS)
  watch(viewport, () => (moves.value = true), { flush: 'sync' })
  return moves
})
