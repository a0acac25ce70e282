import { expect, test } from 'vitest'
import {
  effectiveShortcuts,
  formatShortcut,
  matchesHeldShortcut,
  normalizeShortcut,
  shortcutDefaults,
  shortcutFromEvent,
  shortcutKey,
} from './shortcuts.ts'

test.each([
  ['Meta + Shift + KeyZ', 'Shift+Meta+KeyZ'],
  ['Alt / Alt', 'Alt'],
  ['  ', ''],
  ['Ctrl+KeyA+KeyB', undefined],
  ['Ctrl+Ctrl+KeyA', undefined],
  ['Ctrl+', undefined],
  ['F25', undefined],
])('%s is %s', (text, expected) => expect(normalizeShortcut(text)).toBe(expected))

test('the defaults follow the system', () => {
  expect(shortcutDefaults(true)).toMatchObject({
    ungroup: 'Shift+Meta+KeyG / Alt+Shift+KeyG',
    duplicateOnDrag: 'Alt+Meta',
    zoom: 'Ctrl',
  })
  expect(shortcutDefaults(false)).toMatchObject({
    mergeGroup: 'Ctrl+Alt+KeyG',
    zoomIn: 'Ctrl+Equal / Ctrl+Shift+Equal',
  })
})

test.each([
  ['a drag takes no key', { copyOnDrag: 'Ctrl+KeyC' }, { copyOnDrag: 'Alt' }],
  ['a taken key leaves its default', { undo: 'KeyV' }, { undo: 'KeyV', moveTool: '', paste: 'Ctrl+KeyV' }],
  ['one clash drops the whole default', { mergeGroup: 'Ctrl+KeyG' }, { group: '', mergeGroup: 'Ctrl+KeyG' }],
  ['other gestures may share keys', { pan: 'Alt' }, { pan: 'Alt', copyOnDrag: 'Alt' }],
  ['an action can be unbound', { delete: '' }, { delete: '' }],
])('%s', (_name, stored, expected) =>
  expect(effectiveShortcuts(stored, shortcutDefaults(false))).toMatchObject(expected),
)

test('events spell shortcuts', () => {
  const flags = { ctrlKey: false, altKey: false, shiftKey: true, metaKey: false }
  expect(shortcutFromEvent({ ...flags, key: 'Shift', code: 'ShiftLeft' })).toBe('Shift')
  expect(matchesHeldShortcut(flags, 'Shift+Space', new Set())).toBe(false)
  expect(matchesHeldShortcut(flags, 'Shift+Space', new Set(['Space']))).toBe(true)
  expect(matchesHeldShortcut(flags, 'Ctrl / Shift', new Set())).toBe(true)
})

test.each([
  ['a German Z', 'z', 'KeyY', 'KeyZ'],
  ['a French A', 'A', 'KeyQ', 'KeyA'],
  ['a French M, where Americans have a sign', 'm', 'Semicolon', 'KeyM'],
  ['a German plus', '+', 'BracketRight', 'Equal'],
  ['the plus of the number pad', '+', 'NumpadAdd', 'NumpadAdd'],
  ['a Russian letter', 'я', 'KeyZ', 'KeyZ'],
  ['a letter with the Option key of a Mac', '©', 'KeyG', 'KeyG'],
  ['a French zero', 'à', 'Digit0', 'Digit0'],
])('%s is found by what it types, or else by its place', (_name, key, code, expected) =>
  expect(shortcutKey({ key, code })).toBe(expected),
)

test('shortcuts are shown as people know them', () => {
  expect(formatShortcut('Ctrl+Shift+Equal / Alt+NumpadAdd')).toBe('Ctrl + Shift + + / Alt + 小键盘 +')
})
