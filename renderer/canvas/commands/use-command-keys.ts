import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { generalSettings, matchesShortcut } from '#renderer/shell'
import { isAimedAtCanvas } from './aimed-at-canvas.ts'
import type { OpenCanvas } from './canvas-command.ts'
import { commandForKeys, runCommand } from './canvas-commands.ts'

/** Runs commands by the user's own shortcuts, while nothing else has a claim on the keys. */
export function useCommandKeys(
  canvas: OpenCanvas,
  element: Ref<HTMLElement | null>,
  active: Readonly<Ref<boolean>>,
) {
  useEventListener(window, 'keydown', event => {
    if (!active.value || event.isComposing) return
    const command = commandForKeys(event, generalSettings.value.canvasShortcuts)
    if (!command || !isAimedAtCanvas(event, element.value, command.fromButtons)) return
    // the system's own keys bring the clipboard with them, as an event; and copy whatever text is selected
    if (command.id === 'paste' && matchesShortcut(event, 'Ctrl+KeyV / Meta+KeyV')) return
    if (command.id === 'copy' && !command.applies?.(canvas)) return
    event.preventDefault()
    if (!event.repeat) void runCommand(canvas, command)
  })
}
