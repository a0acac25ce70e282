import { useEventListener } from '@vueuse/core'
import {
  nextTick,
  onBeforeUnmount,
  onMounted,
  onUnmounted,
  shallowReactive,
  useTemplateRef,
  watch,
} from 'vue'

const CONTROLS =
  ':is(button, input, textarea, select):enabled, a[href], summary, [tabindex], [contenteditable=true], [controls]'

type ModalOptions = {
  busy: () => boolean
  close: () => void
  /** What gets the focus, in order of preference. */
  focusFirst: string[]
}

/** The open dialogs, each by its outermost element; the last one is in front. */
const modals = shallowReactive<HTMLElement[]>([])

/** For whoever listens to keys on the whole window: behind a dialog, they do nothing. */
export const isModalOpen = () => modals.length > 0

/**
 * Keeps the focus in the dialog whose panel has the template ref "panel", and gives it back at the end. The dialog
 * is teleported to the body; the page behind it is inert.
 */
export function useModal({ busy, close, focusFirst }: ModalOptions) {
  const panel = useTemplateRef<HTMLElement>('panel')
  let before = document.activeElement
  let layer: HTMLElement | undefined

  onMounted(() => {
    // the menu from which it was opened has closed by now, and given the focus back
    if (!before?.isConnected) before = document.activeElement
    layer = panel.value!.closest<HTMLElement>('body > *')!
    modals.push(layer)
    lockBehind()
    const enabled = (selector: string) =>
      [...panel.value!.querySelectorAll<HTMLElement>(selector)].find(control => !control.matches(':disabled'))
    const first = focusFirst.map(enabled).find(Boolean)
    ;(first ?? panel.value!).focus({ preventScroll: true })
  })
  onBeforeUnmount(() => {
    if (layer) modals.splice(modals.indexOf(layer), 1)
    lockBehind()
    giveBack()
  })
  // Of two dialogs that close at once, the inner one has given it to the outer one.
  onUnmounted(() => document.activeElement === document.body && giveBack())

  function giveBack() {
    if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true })
  }

  // A button that is disabled while it works loses the focus, and with it the keyboard. It gets both back.
  let pressed: HTMLElement | undefined
  useEventListener(panel, 'focusin', ({ target }) => {
    if (target !== panel.value) pressed = (target as HTMLElement).closest('button:focus-visible') ?? undefined
  })
  useEventListener(panel, 'pointerdown', () => (pressed = undefined), { capture: true })
  // Leaving a field may begin work before the next control has the focus. That one is to get it, then or afterwards.
  let next: HTMLElement | null = null
  useEventListener(panel, 'blur', event => (next = event.relatedTarget as HTMLElement | null), {
    capture: true,
  })
  useEventListener(panel, 'focusout', () => (next = null), { capture: true })
  watch(busy, async () => {
    await nextTick()
    if (next && !next.matches(':disabled')) return
    if (next) [pressed, next] = [next, null]
    if (document.activeElement === panel.value || !panel.value?.contains(document.activeElement))
      (pressed?.isConnected && !pressed.matches(':disabled') ? pressed : panel.value)?.focus({
        preventScroll: true,
      })
  })

  // So does a control that is disabled or goes away for another reason: then the keys arrive at the body.
  useEventListener(window, 'keydown', takeStrayKey, { capture: true })

  function takeStrayKey(event: KeyboardEvent) {
    if (event.target !== document.body || modals.at(-1) !== layer) return
    event.stopImmediatePropagation()
    panel.value!.focus({ preventScroll: true })
    onKeydown(event)
  }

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
      control => control.getClientRects().length && (control.tabIndex >= 0 || control.isContentEditable),
    )
    if (event.shiftKey) shown.reverse()
    const isOnPanel = document.activeElement === panel.value
    if (shown.length && document.activeElement !== shown.at(-1) && !isOnPanel) return
    event.preventDefault()
    // from a button that is still disabled, one goes on
    const way = event.shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING
    const ahead =
      isOnPanel && shown.find(control => pressed && pressed.compareDocumentPosition(control) & way)
    ;(ahead || shown[0])?.focus()
  }

  return { dismiss, onKeydown }
}

/** Notices and the lists of selects lie beside the page in the body, and stay in reach. */
function lockBehind() {
  const page = document.getElementById('root')
  for (const layer of page ? [page, ...modals] : modals)
    layer.inert = isModalOpen() && layer !== modals.at(-1)
}
