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

/**
 * What others have changed becomes a step of the field's own undo. Without the focus nothing can be entered in a field,
 * so it is made up for when the user comes to it.
 */
export function enterChanges(text: () => string, area: () => HTMLTextAreaElement | null) {
  let former: string | undefined
  watch(text, now => {
    const field = area()
    if (!field) former = undefined
    if (!field || field.value === now) return
    if (document.activeElement === field) enter(field, now)
    else former ??= field.value
  })
  return {
    onFocus({ target }: FocusEvent) {
      const field = target as HTMLTextAreaElement
      const now = field.value
      if (former !== undefined && former !== now) {
        field.value = former
        enter(field, now)
      }
      former = undefined
    },
  }
}

/** As if it were typed, and the caret stays at its words. */
function enter(field: HTMLTextAreaElement, text: string) {
  const { value, selectionStart, selectionEnd, scrollTop } = field
  const { start, end, entered } = changedLines(value, text)
  field.setSelectionRange(start, end)
  document.execCommand(entered ? 'insertText' : 'delete', false, entered)
  if (field.value !== text) field.value = text // nothing can be typed in a field that is locked
  const moved = (place: number) =>
    place < end ? Math.min(place, start + entered.length) : place + text.length - value.length
  field.setSelectionRange(moved(selectionStart), moved(selectionEnd))
  field.scrollTop = scrollTop
}

/** The stretch of whole lines outside which both texts are the same, and what stands there afterwards. */
export function changedLines(before: string, after: string) {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  start = before.slice(0, start).lastIndexOf('\n') + 1
  let rest = 0
  while (rest < shorter - start && before.at(-1 - rest) === after.at(-1 - rest)) rest++
  const lineEnd = before.slice(before.length - rest).indexOf('\n')
  rest = lineEnd < 0 ? 0 : rest - lineEnd
  return { start, end: before.length - rest, entered: after.slice(start, after.length - rest) }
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
