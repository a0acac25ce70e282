import { nextTick } from 'vue'

/**
 * What has the focus by keyboard may go with what it did: a button with its shot, a field with its panel. Without a
 * focus, the next Delete would be for the whole board.
 */
export function keepFocus(goOn: () => unknown) {
  let byKeyboard = false
  return {
    focusin: ({ target }: FocusEvent) => void (byKeyboard = (target as Element).matches(':focus-visible')),
    async focusout({ target, relatedTarget }: FocusEvent) {
      if (relatedTarget || !byKeyboard) return
      const panel = (target as Element).closest<HTMLElement>('.sheet-panel')
      await nextTick()
      if ((target as Element).isConnected || document.activeElement !== document.body) return
      if (panel?.isConnected) panel.focus({ preventScroll: true })
      else goOn()
    },
  }
}
