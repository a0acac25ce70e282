/*
 * Runs single changes against the default shortcuts: the first table holds texts that are taken,
 * the second those that are refused, each with a piece of the reason.
 */
import { expect, test } from 'vitest'
import { defaultCanvasShortcuts, type CanvasShortcutId } from '#renderer/shortcuts'
import { changeShortcut } from './shortcut-change.ts'

test.each<[CanvasShortcutId, string, string]>([
  ['group', 'KeyG+Ctrl / Ctrl+KeyG', 'Ctrl+KeyG'],
  ['undo', '', ''],
  ['zoom', 'Alt', 'Alt'],
  ['pan', 'Ctrl', 'Ctrl'], // the wheel has it too, but nobody holds both
])('%s takes “%s”', (id, text, keys) => {
  // Both halves of “KeyG+Ctrl / Ctrl+KeyG” mean the same keys, so one Ctrl+KeyG is kept.
  const changed = changeShortcut(defaultCanvasShortcuts, id, text)
  expect(changed).toEqual({ shortcuts: { ...defaultCanvasShortcuts, [id]: keys } })
})

test.each<[CanvasShortcutId, string, string]>([
  ['group', 'ctrl+keyg', '有效按键'],
  ['undo', 'Ctrl', '普通按键'],
  ['copyOnDrag', 'Alt+KeyA', '修饰键'],
  ['group', 'Ctrl+KeyD', '「复制节点和连线」'],
  ['moveTool', 'Tab', '「新建节点」'],
])('%s refuses “%s”', (id, text, reason) => {
  // The pieces are Chinese, so this relies on the message language still being the default one.
  expect(changeShortcut(defaultCanvasShortcuts, id, text)).toEqual({ issue: expect.stringContaining(reason) })
})
