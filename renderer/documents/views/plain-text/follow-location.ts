import { watch } from 'vue'
import type { ExtensionContext } from '#renderer/documents/viewers/extension-context'
import type { TextField } from './create-text-field.ts'

/** Selects the match at which a document is opened. `show` brings the field. */
export function followLocation(context: ExtensionContext, show: () => Promise<TextField | undefined>) {
  async function jump(location = context.location) {
    const field = typeof location?.line === 'number' && (await show())
    // a tab that was behind is shown in the next frame, and takes no focus before
    if (field) await new Promise(requestAnimationFrame)
    if (!field || location !== context.location) return
    const start = field.placeOf(location.line, location.column)
    field.select({ start, end: start + location.query.length })
  }
  watch(
    () => context.location,
    location => jump(location),
    { immediate: true },
  )
}
