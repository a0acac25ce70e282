import {
  PhArrowUUpLeft,
  PhArrowUUpRight,
  PhChatCircleDots,
  PhClipboard,
  PhClipboardText,
  PhColumns,
  PhCopy,
  PhCopySimple,
  PhCornersOut,
  PhCursor,
  PhDownloadSimple,
  PhFolderOpen,
  PhFrameCorners,
  PhGridFour,
  PhHand,
  PhImages,
  PhMagnifyingGlassMinus,
  PhMagnifyingGlassPlus,
  PhPath,
  PhRows,
  PhSelectionSlash,
  PhTrash,
  PhTrayArrowDown,
  PhTreeStructure,
  PhUnite,
  PhUploadSimple,
  PhUserCirclePlus,
} from '@phosphor-icons/vue'
import type { Component } from 'vue'
import { generalSettings } from '#renderer/app-settings'
import type { CanvasCommand, OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { canRun, findCommand, runCommand } from '#renderer/canvas/workbench/commands/canvas-commands'
import { translateUi } from '#renderer/i18n'
import type { MenuItem } from '#renderer/kit'
import { formatShortcut, splitShortcutAlternatives, type CanvasShortcutId } from '#renderer/shortcuts'

const icons: Record<string, Component> = {
  undo: PhArrowUUpLeft,
  redo: PhArrowUUpRight,
  moveTool: PhCursor,
  handTool: PhHand,
  zoomIn: PhMagnifyingGlassPlus,
  zoomOut: PhMagnifyingGlassMinus,
  fitView: PhCornersOut,
  arrange: PhTreeStructure,
  undoArrange: PhArrowUUpLeft,
  arrangeHorizontal: PhColumns,
  arrangeVertical: PhRows,
  arrangeGrid: PhGridFour,
  mergeGroup: PhUnite,
  copy: PhCopy,
  paste: PhClipboardText,
  duplicate: PhCopySimple,
  group: PhFrameCorners,
  ungroup: PhSelectionSlash,
  upload: PhUploadSimple,
  assets: PhImages,
  saveAsset: PhTrayArrowDown,
  saveCharacterAsset: PhUserCirclePlus,
  delete: PhTrash,
  download: PhDownloadSimple,
  reveal: PhFolderOpen,
  copyLocalPath: PhPath,
  copyNode: PhCopy,
  copyContent: PhClipboard,
  addToChat: PhChatCircleDots,
}

/** What a button or a menu shows of a command. */
export type ShownCommand = {
  id: string
  name: string
  icon?: Component
  /** As on the keyboard; empty where no key is bound. */
  keys: string
  enabled: boolean
  /** It has a name for the time in which it is at work. */
  lasts: boolean
  run: () => Promise<void>
}

/** Nothing where the command doesn't exist. */
export function showCommand(canvas: OpenCanvas, which: string | CanvasCommand): ShownCommand | undefined {
  const command = typeof which === 'string' ? findCommand(which) : which
  if (!command) return
  const busyLabel = canvas.settings.busyWith === command.id && command.busyLabel
  return {
    id: command.id,
    name: translateUi(busyLabel || command.label),
    icon: icons[command.id],
    keys: busyLabel ? '' : commandKeys(command.id === 'copyNode' ? 'copy' : command.id),
    enabled: canRun(canvas, command),
    lasts: command.busyLabel !== undefined,
    run: () => runCommand(canvas, command),
  }
}

export function commandItems(canvas: OpenCanvas, ids: readonly string[]): MenuItem[] {
  return ids
    .map(id => showCommand(canvas, id))
    .filter(command => command !== undefined)
    .map(({ id, name, icon, keys, enabled, lasts, run }) => ({
      key: id,
      label: name,
      icon,
      keys,
      disabled: !enabled,
      waits: lasts,
      onSelect: run,
    }))
}

/** The first of the user's shortcuts, signs written together as on a Mac's menus. */
function commandKeys(id: string) {
  const [first = ''] = splitShortcutAlternatives(
    generalSettings.value.canvasShortcuts[id as CanvasShortcutId] ?? '',
  )
  const text = formatShortcut(first)
  return /[⌘⌥⌃]/.test(text) ? text.replace('Shift', '⇧').replace(/([⌘⌥⇧⌃]) \+ /g, '$1') : text
}
