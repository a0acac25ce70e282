import { onMounted, watch } from 'vue'

/**
 * The toolbar goes, and with it the button that opened the tool: who works by keyboard goes on in the tool's own bar.
 * For the mouse, keys stay with the canvas.
 */
export function focusBar(bars: { top?: Element | null }) {
  function enter() {
    const first = bars.top?.querySelector<HTMLElement>('button:enabled')
    if (!first || document.activeElement !== document.body) return
    first.focus({ preventScroll: true })
    if (!first.matches(':focus-visible')) first.blur()
  }
  onMounted(enter)
  watch(() => bars.top, enter, { flush: 'post' })
}
