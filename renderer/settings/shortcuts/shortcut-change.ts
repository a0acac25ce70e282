/*
 * Decides whether a typed text can become the shortcut of one action. The text is normalised, held
 * against the action's gesture, then compared with the other actions' keys; the first check that
 * fails gives the issue.
 */
import { msg } from '#contracts/i18n/message'
import { translateMessage } from '#renderer/i18n'
import {
  canvasShortcutCatalog,
  isShortcutAllowed,
  normalizeShortcut,
  splitShortcutAlternatives,
  type CanvasShortcutId,
  type CanvasShortcuts,
} from '#renderer/shortcuts'

export type ShortcutAction = (typeof canvasShortcutCatalog)[number]

/** All shortcuts with the new one, or why it can't be. */
export function changeShortcut(
  shortcuts: CanvasShortcuts,
  id: CanvasShortcutId,
  text: string,
): { shortcuts: CanvasShortcuts } | { issue: string } {
  const action = canvasShortcutCatalog.find(one => one.id === id)!
  const keys = normalizeShortcut(text)
  // Only undefined means unreadable. An empty text goes on and leaves the action without keys.
  if (keys === undefined) return { issue: translateMessage('请输入有效按键，例如 Ctrl+KeyG。') }
  if (!isShortcutAllowed(action, keys)) {
    const issue =
      action.gesture === 'drag'
        ? '拖拽操作只绑定修饰键，例如 Alt 或 Ctrl+Alt。'
        : '此操作需要普通按键，例如 KeyP 或 Ctrl+KeyZ。'
    return { issue: translateMessage(issue) }
  }
  const wanted = splitShortcutAlternatives(keys)
  // One shared alternative is enough for a clash, but only between actions of the same gesture:
  // Ctrl can serve both a drag and the wheel.
  const rival = canvasShortcutCatalog.find(
    other =>
      other.id !== id &&
      other.gesture === action.gesture &&
      splitShortcutAlternatives(shortcuts[other.id]).some(taken => wanted.includes(taken)),
  )
  if (rival) {
    const name = translateMessage(rival.label)
    return { issue: translateMessage(msg`与「${name}」重复，请换一个快捷键。`) }
  }
  // A copy, so the caller's shortcuts stay as they were.
  return { shortcuts: { ...shortcuts, [id]: keys } }
}
