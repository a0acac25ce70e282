/*
 * Fits a select box to its chosen label. Mounting starts an observer and fits once; later changes
 * inside the box, or updates from Vue, fit it again until unmounting stops the observer. The text
 * is measured on one canvas context that all boxes share.
 */
import type { Directive } from 'vue'

/** Padding and arrow. */
const AROUND_LABEL = 53

const observers = new WeakMap<HTMLElement, MutationObserver>()

/** Makes a select box as wide as what is chosen in it. */
export const autoWidthSelectDirective: Directive<HTMLElement> = {
  mounted(box) {
    const observer = new MutationObserver(() => fitSelectWidthToLabel(box))
    observer.observe(box, { childList: true, subtree: true, characterData: true })
    observers.set(box, observer)
    fitSelectWidthToLabel(box)
  },
  updated: fitSelectWidthToLabel,
  unmounted: box => observers.get(box)?.disconnect(),
}

function fitSelectWidthToLabel(box: HTMLElement) {
  const label = [...box.querySelectorAll('.el-select__placeholder')].find(({ textContent }) =>
    textContent.trim(),
  )
  // Without a label that has text, the box keeps the width it had.
  if (!label) return
  const { fontWeight, fontSize, fontFamily } = getComputedStyle(label)
  const width = measureTextWidth(label.textContent.trim(), `${fontWeight} ${fontSize} ${fontFamily}`)
  const mark = box.querySelector<HTMLElement>('.el-select__prefix')?.offsetWidth ?? 0
  // A label of 100.2 with a prefix of 20 gives 101 + 20 + 53 = 174. The observer doesn't watch
  // attributes, so this write doesn't set it off again.
  box.style.width = `${Math.min(240, Math.max(96, Math.ceil(width) + mark + AROUND_LABEL))}px`
}

let pen: CanvasRenderingContext2D | null | undefined

function measureTextWidth(text: string, font: string) {
  pen ??= document.createElement('canvas').getContext('2d')
  if (!pen) return 8 * text.length
  pen.font = font
  return pen.measureText(text).width
}
