const BUTTONS =
  'button, summary, a[href], [type=checkbox], [type=radio], [role=button], [role=switch], [role^=menuitem], [role=option], [role=tab]'

/**
 * A key that is held presses a button once: the next press would order again, or be for the button that has taken its
 * place. Only those with `data-repeats` go on, such as a stepper's.
 */
export function pressButtonsOnce() {
  window.addEventListener(
    'keydown',
    event => {
      const { repeat, key, target } = event
      if (!repeat || (key !== 'Enter' && key !== ' ') || !(target instanceof Element)) return
      if (!target.matches(BUTTONS) || target.matches('[data-repeats]')) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    { capture: true },
  )
}
