import { nextTick, watch } from 'vue'
import { turnToPanel } from '#renderer/keys'

const CONTROL = ':is(button, input, textarea):enabled:not([tabindex="-1"]), [tabindex="0"]'

/**
 * Who has opened a tool goes on in it, once the element that holds its controls is there: Delete takes away no node then.
 * The keyboard gets the first control.
 */
export function focusTool(controls: () => Element | null | undefined) {
  watch(
    controls,
    async element => {
      if (element) turnToPanel(element)
      await nextTick() // the menu with the tool's entry gives the focus back, or the toolbar goes and leaves it to the page
      const first = element?.querySelector<HTMLElement>(CONTROL)
      const before = document.activeElement
      if (!first || (before !== document.body && !before?.matches(':focus-visible'))) return
      first.focus({ preventScroll: true })
      if (!first.matches(':focus-visible')) first.blur()
    },
    { immediate: true, flush: 'post' },
  )
}
