import { useEventListener } from '@vueuse/core'
import { readonly, ref, watch, type Ref } from 'vue'
import { generalSettings } from '#renderer/app-settings'
import { isForCanvas, usesSteps } from '#renderer/keys'
import { matchesHeldShortcut, shortcutKey } from '#renderer/shortcuts'

/** Keys that change what wheel and pointer do for as long as they are held. */
export function useHeldKeys(element: Readonly<Ref<HTMLElement | null>>, active: Readonly<Ref<boolean>>) {
  /** By their position, since a modifier may change what a key types before it is released. */
  const held = new Map<string, string>()
  const zooms = ref(false)
  const pans = ref(false)

  function forget() {
    held.clear()
    zooms.value = pans.value = false
  }

  function follow(event: KeyboardEvent) {
    if (event.type === 'keydown') held.set(event.code, shortcutKey(event))
    else held.delete(event.code)
    if (!active.value) return forget()
    const keys = new Set(held.values())
    const { zoom, pan } = generalSettings.value.canvasShortcuts
    zooms.value = matchesHeldShortcut(event, zoom, keys)
    // the space bar presses a button again only for who goes by keyboard
    pans.value = isForCanvas(event, element.value, !usesSteps) && matchesHeldShortcut(event, pan, keys)
    if (pans.value) event.preventDefault() // the key would scroll
  }
  useEventListener(window, ['keydown', 'keyup'], follow, { capture: true })
  useEventListener(window, 'blur', forget) // nobody hears of a release elsewhere
  watch([active, () => generalSettings.value.canvasShortcuts], forget)

  return { zooms: readonly(zooms), pans: readonly(pans), isHeld: (code: string) => held.has(code) }
}
