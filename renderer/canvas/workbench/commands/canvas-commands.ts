import type { CanvasCommand, OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { runAlone } from '#renderer/canvas/core/commands/run-alone'
import { historyCommands } from '#renderer/canvas/core/history/history-commands'
import { deleteCommand } from '#renderer/canvas/editing/delete-nodes'
import { editingCommands } from '#renderer/canvas/editing/editing-commands'
import { uploadCommand } from '#renderer/canvas/node-kit/intake/upload-command'
import { nodeCommands } from '#renderer/canvas/node-kit/node-commands'
import { libraryCommands } from '#renderer/canvas/workbench/asset-library/library-commands'
import { addToChatCommand } from '#renderer/canvas/workbench/mentions/add-nodes-to-chat'
import { sidebarCommands } from '#renderer/canvas/workbench/sidebar/sidebar-commands'
import { viewCommands } from '#renderer/canvas/workbench/view/view-commands'
import { showErrorToast } from '#renderer/kit'
import { matchesShortcut, type CanvasShortcutId, type CanvasShortcuts } from '#renderer/shortcuts'

/** In the order in which keys are matched. */
const canvasCommands: readonly CanvasCommand[] = [
  deleteCommand,
  ...editingCommands,
  ...historyCommands,
  ...viewCommands,
  ...sidebarCommands,
  uploadCommand,
  addToChatCommand,
  ...nodeCommands,
  ...libraryCommands,
]

export const findCommand = (id: CanvasCommand['id']) => canvasCommands.find(command => command.id === id)

export const commandForKeys = (event: KeyboardEvent, shortcuts: CanvasShortcuts) =>
  canvasCommands.find(({ id }) => {
    const keys = shortcuts[id as CanvasShortcutId]
    return keys ? matchesShortcut(event, keys) : false
  })

export const canRun = (canvas: OpenCanvas, { alone, applies }: CanvasCommand) =>
  !(alone && canvas.settings.busyWith) && (applies?.(canvas) ?? true)

/** Tells the user when it fails. */
export async function runCommand(canvas: OpenCanvas, command: CanvasCommand) {
  if (!canRun(canvas, command)) return
  const signal = canvas.signal()
  try {
    await (command.alone ? runAlone(canvas, command.id, () => command.run(canvas)) : command.run(canvas))
  } catch (error) {
    if (!signal.aborted) showErrorToast(error, command.failed ?? '画布操作失败')
  }
}
