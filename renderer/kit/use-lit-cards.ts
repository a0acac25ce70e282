/*
 * Follows the pointer over the whole document and writes its place on the card below it into style
 * variables. Moves only record the card and the position; one animation frame then measures and
 * writes, however many moves came before it. A single card is lit at a time, and it is reset when
 * the pointer goes elsewhere, the effect is switched off or the scope ends.
 */
import { useEventListener, useMediaQuery } from '@vueuse/core'
import { computed, onScopeDispose, toValue, watch, type MaybeRefOrGetter } from 'vue'

const LIVELY = '(hover: hover) and (pointer: fine) and (prefers-reduced-motion: no-preference)'

/** Lets the pointer shed light on `.fx-lit` elements and tilt `.fx-tilt` ones, through their style variables. */
export function useLitCards(enabled: MaybeRefOrGetter<boolean>) {
  const lively = useMediaQuery(LIVELY)
  const on = computed(() => lively.value && toValue(enabled))
  let lit: HTMLElement | undefined
  let pointer = { x: 0, y: 0 }
  let frame = 0

  // Cancels the waiting frame as well, or it could still run for a card that is no longer lit.
  // `--mx`, `--my` and `--foil` keep their last values.
  const reset = () => {
    cancelAnimationFrame(frame)
    frame = 0
    lit?.classList.remove('is-lit')
    lit?.style.removeProperty('--rx')
    lit?.style.removeProperty('--ry')
    lit = undefined
  }

  const light = () => {
    // Cleared first, so that the next move can ask for a frame again.
    frame = 0
    if (!lit) return
    const { left, top, width, height } = lit.getBoundingClientRect()
    const x = pointer.x - left
    const y = pointer.y - top
    const style = { '--mx': `${Math.round(x)}px`, '--my': `${Math.round(y)}px` }
    if (lit.matches('.fx-tilt')) Object.assign(style, tilt(lit, x / width, y / height))
    for (const [name, value] of Object.entries(style)) lit.style.setProperty(name, value)
    lit.classList.add('is-lit')
  }

  useEventListener(document, 'pointermove', event => {
    if (!on.value) return
    const under =
      event.target instanceof Element ? event.target.closest<HTMLElement>('.fx-lit, .fx-tilt') : null
    // Has to come before `lit` is replaced, as `reset` cleans whichever card `lit` holds.
    if (lit && lit !== under) reset()
    if (!under) return
    lit = under
    pointer = { x: event.clientX, y: event.clientY }
    // Asks for a frame only when none is waiting; that one will read the newest `pointer`.
    frame ||= requestAnimationFrame(light)
  })
  useEventListener(document, 'pointerleave', reset)
  watch(on, reset)
  onScopeDispose(reset)
}

function tilt(card: HTMLElement, across: number, down: number) {
  // A missing `--tilt` gives 5 degrees from edge to edge, half to each side: at three quarters
  // across, `--ry` is 0.25 * 5 = 1.25deg, and in the middle there is no tilt.
  const degrees = parseFloat(getComputedStyle(card).getPropertyValue('--tilt')) || 5
  return {
    '--ry': `${((across - 0.5) * degrees).toFixed(2)}deg`,
    '--rx': `${((0.5 - down) * degrees).toFixed(2)}deg`,
    '--foil': `${(across * 100).toFixed(1)}%`,
  }
}
