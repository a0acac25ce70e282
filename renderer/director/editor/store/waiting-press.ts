import { useEventListener } from '@vueuse/core'
import { shallowRef, watch } from 'vue'
import type { EditorState } from './editor-state.ts'

/** A press that leaves a field may lock its own button before it is let go. It counts once the edit is saved. */
export function useWaitingPress(state: EditorState) {
  let pressed: HTMLButtonElement | null = null
  const waiting = shallowRef<HTMLButtonElement>()

  const buttonAt = ({ target }: Event) => (target as Element).closest('button')
  useEventListener(window, 'pointerdown', event => {
    const button = event.button ? null : buttonAt(event)
    pressed = button?.disabled ? null : button
  })
  useEventListener(window, 'pointerup', event => {
    if (state.settling && pressed?.disabled && pressed === buttonAt(event)) waiting.value = pressed
  })
  watch(
    () => !state.busy && waiting.value,
    button => {
      if (!button) return
      waiting.value = undefined
      if (!state.refused) button.click()
    },
    { flush: 'post' },
  )
}
