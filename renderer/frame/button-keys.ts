const BUTTONS =
  'button, summary, a[href], [type=checkbox], [type=radio], [role=button], [role=switch], [role^=menuitem], [role=option], [role=tab]'

const isButton = ({ target }: Event) =>
  target instanceof Element && target.matches(BUTTONS) && !target.matches('[data-repeats]')

/**
 * A key that is held presses a button once: the next press would order again, or be for what has taken its place, such
 * as the field of a dialog that it has opened. Only those with `data-repeats` go on, such as a stepper's.
 */
export function pressButtonsOnce() {
  let hasPressed = false
  window.addEventListener(
    'keydown',
    event => {
      if (!event.repeat) hasPressed = isButton(event)
      else if ((event.key === 'Enter' || event.key === ' ') && (hasPressed || isButton(event))) {
        event.preventDefault()
        event.stopImmediatePropagation()
      }
    },
    { capture: true },
  )
}
