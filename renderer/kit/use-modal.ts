import { nextTick, onBeforeUnmount, onMounted, useTemplateRef, watch } from 'vue'

const CONTROLS = 'button:enabled, input:enabled, textarea:enabled, a[href]'

type ModalOptions = {
  busy: () => boolean
  close: () => void
  /** What gets the focus, in order of preference. */
  focusFirst: string[]
}

/** Keeps the focus in the dialog whose panel has the template ref "panel", and gives it back at the end. */
export function useModal({ busy, close, focusFirst }: ModalOptions) {
  const panel = useTemplateRef<HTMLElement>('panel')
  const before = document.activeElement

  onMounted(() => {
    const first = focusFirst.map(selector => panel.value!.querySelector<HTMLElement>(selector)).find(Boolean)
    ;(first ?? panel.value!).focus({ preventScroll: true })
  })
  onBeforeUnmount(
    () => before instanceof HTMLElement && before.isConnected && before.focus({ preventScroll: true }),
  )

  // A button that is disabled while it works loses the focus, and with it the keyboard.
  watch(busy, async () => {
    await nextTick()
    if (!panel.value?.contains(document.activeElement)) panel.value?.focus({ preventScroll: true })
  })

  const dismiss = () => !busy() && close()

  function onKeydown(event: KeyboardEvent) {
    if (event.key === 'Escape') {
      event.stopPropagation()
      dismiss()
    }
    if (event.key === 'Tab') cycle(event)
  }

  function cycle(event: KeyboardEvent) {
    const shown = [...panel.value!.querySelectorAll<HTMLElement>(CONTROLS)].filter(
      control => control.getClientRects().length && control.tabIndex >= 0,
    )
    const edge = event.shiftKey ? shown[0] : shown.at(-1)
    if (shown.length && document.activeElement !== edge && document.activeElement !== panel.value) return
    event.preventDefault()
    ;(event.shiftKey ? shown.at(-1) : shown[0])?.focus()
  }

  return { dismiss, onKeydown }
}
