import { watchDebounced } from '@vueuse/core'
import { onScopeDispose, watchEffect, type Ref } from 'vue'

/** Styling a thousand ports anew takes longer than a frame, so it waits until the zoom has come to rest. */
const SETTLE_MS = 80

/** Elements on the canvas that size themselves by its zoom. */
const ZOOMED = ['.node-port', '.media-meta', '.zoomed']

try {
  CSS.registerProperty({ name: '--canvas-zoom', syntax: '<number>', inherits: false, initialValue: '1' })
} catch {
  // this file was loaded anew while developing
}
let scopes = 0

/**
 * Tells titles, ports and frames their canvas's zoom, as `--canvas-zoom`. Only they are styled anew when it changes:
 * a variable on the canvas itself would reach everything in every node.
 */
export function useZoomScope(element: Readonly<Ref<HTMLElement | null>>, zoom: () => number) {
  const name = `canvas-${++scopes}`
  const sheet = new CSSStyleSheet()
  const selector = ZOOMED.map(
    part => `[data-zoom-scope='${name}'] .vue-flow__node:not([data-out-of-sight]) ${part}`,
  ).join(', ')
  const focused = `[data-zoom-scope='${name}'] .vue-flow__node[data-by-keyboard]`
  sheet.insertRule(`${selector}, ${focused} { --canvas-zoom: 1 }`)
  const { style } = sheet.cssRules[0] as CSSStyleRule
  document.adoptedStyleSheets.push(sheet)
  onScopeDispose(() => {
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter(other => other !== sheet)
  })
  watchEffect(() => element.value?.setAttribute('data-zoom-scope', name))
  watchDebounced(
    () => zoom() || 1,
    value => {
      style.setProperty('--canvas-zoom', String(value))
      element.value?.toggleAttribute('data-from-afar', value < 0.4)
    },
    {
      debounce: SETTLE_MS,
      immediate: true,
    },
  )
}
