import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { generalSettings } from '#renderer/shell'
import type { OpenCanvas } from './canvas-command.ts'
import { commandForKeys, runCommand } from './canvas-commands.ts'

const TEXT_ENTRY =
  'input, textarea, select, [contenteditable]:not([contenteditable=false]), [role=textbox], [role=slider]'
const CONTROL = 'button, a[href], [role=button], [role=dialog]'

/** Runs commands by the user's own shortcuts, while nothing else has a claim on the keys. */
export function useCommandKeys(
  canvas: OpenCanvas,
  element: Ref<HTMLElement | null>,
  active: Readonly<Ref<boolean>>,
) {
  useEventListener(window, 'keydown', event => {
    const target = event.target as Element
    const aimed = target === document.body || element.value?.contains(target)
    if (!active.value || !aimed || event.defaultPrevented || event.isComposing) return
    if (target.closest(`${TEXT_ENTRY}, ${CONTROL}`)) return
    const command = commandForKeys(event, generalSettings.value.canvasShortcuts)
    if (!command) return
    event.preventDefault()
    if (!event.repeat) void runCommand(canvas, command)
  })
}
