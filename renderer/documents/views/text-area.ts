import { clamp } from '@vueuse/core'
import { watch } from 'vue'
import type { ExtensionContext } from '#renderer/documents/viewers/extension-context'

/** As a text area holds it. */
export const withLineFeeds = (text: string) => text.replace(/\r\n?/g, '\n')

/** Selects a stretch, and brings its line to the middle. */
export function selectInArea(area: HTMLTextAreaElement, start: number, length: number) {
  const line = area.value.slice(0, start).split('\n').length - 1
  area.setSelectionRange(start, start) // taking the focus brings the caret into view, also in a wrapped or long line
  area.scrollTop = line * parseFloat(getComputedStyle(area).lineHeight) - area.clientHeight / 2
  area.blur()
  area.focus()
  area.setSelectionRange(start, start + length)
}

/** Selects the match at which a document is opened. `show` brings the area. */
export function followLocation(context: ExtensionContext, show: () => Promise<HTMLTextAreaElement | null>) {
  async function jump(location = context.location) {
    const area = typeof location?.line === 'number' && (await show())
    if (!area || location !== context.location) return
    const lines = area.value.split('\n')
    const index = clamp(location.line - 1, 0, lines.length - 1)
    const lineStart = lines.slice(0, index).reduce((sum, { length }) => sum + length + 1, 0)
    selectInArea(area, lineStart + clamp(location.column - 1, 0, lines[index]!.length), location.query.length)
  }
  watch(
    () => context.location,
    location => jump(location),
    { immediate: true },
  )
}
