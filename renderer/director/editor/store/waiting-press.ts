import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import type { EditorState } from './editor-state.ts'

/**
 * A press that leaves a field may lock its own button before that is clicked. It counts once the edit is saved, unless
 * anything else was pressed meanwhile.
 */
export function useWaitingPress(state: EditorState) {
  let pressed: HTMLButtonElement | null = null
  let waiting: HTMLButtonElement | null = null

  const first = { capture: true }
  useEventListener(window, ['click', 'contextmenu', 'keydown', 'pointercancel'], forget, first)
  useEventListener(window, 'pointerdown', press, first)
  useEventListener(window, 'pointerup', letGo, first)

  const buttonAt = ({ target }: Event) => (target as Element).closest('button')
  function forget() {
    pressed = waiting = null
  }
  function press(event: PointerEvent) {
    forget()
    const button = buttonAt(event)
    if (!event.button && !button?.disabled) pressed = button
  }
  /** A finger leaves the field only after this, so that its button isn't locked yet. */
  function letGo(event: PointerEvent) {
    waiting = pressed === buttonAt(event) ? pressed : null
  }

  watch(
    () => state.settling,
    settling => {
      if (settling) return
      const button = waiting
      waiting = null
      if (button?.isConnected && !state.refused) button.click()
    },
    { flush: 'post' },
  )
}
