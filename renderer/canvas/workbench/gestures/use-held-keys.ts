import { useEventListener } from '@vueuse/core'
import { readonly, ref, watch, type Ref } from 'vue'
import { generalSettings } from '#renderer/app-settings'
import { isAimedAtCanvas } from '#renderer/canvas/core/commands/aimed-at-canvas'
import { matchesHeldShortcut } from '#renderer/shortcuts'

/** Keys that change what wheel and pointer do for as long as they are held. */
export function useHeldKeys(element: Readonly<Ref<HTMLElement | null>>, active: Readonly<Ref<boolean>>) {
  const held = new Set<string>()
  const zooms = ref(false)
  const pans = ref(false)

  function forget() {
    held.clear()
    zooms.value = pans.value = false
  }

  function follow(event: KeyboardEvent) {
    if (event.type === 'keydown') held.add(event.code)
    else held.delete(event.code)
    if (!active.value) return forget()
    const { zoom, pan } = generalSettings.value.canvasShortcuts
    zooms.value = !event.isComposing && matchesHeldShortcut(event, zoom, held)
    pans.value = isAimedAtCanvas(event, element.value) && matchesHeldShortcut(event, pan, held)
    if (pans.value) event.preventDefault() // the key would scroll
  }
  useEventListener(window, ['keydown', 'keyup'], follow, { capture: true })
  useEventListener(window, 'blur', forget) // nobody hears of a release elsewhere
  watch([active, () => generalSettings.value.canvasShortcuts], forget)

  return { zooms: readonly(zooms), pans: readonly(pans), isHeld: (code: string) => held.has(code) }
}
