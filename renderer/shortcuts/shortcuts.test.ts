/*
 * Pins down how shortcut text is normalized, defaulted, merged with the user's choices, matched
 * against events and shown. The cases rest on the fixed modifier order Ctrl, Alt, Shift, Meta,
 * since shortcuts are compared as plain strings. The last test loads the module afresh, because it
 * reads the keyboard layout once, while loading.
 */
import { expect, test, vi } from 'vitest'
import {
  commandKey,
  effectiveShortcuts,
  formatShortcut,
  matchesHeldShortcut,
  normalizeShortcut,
  shortcutDefaults,
  shortcutFromEvent,
  shortcutKey,
} from './shortcuts.ts'

// Blank text is a valid shortcut that binds nothing, so it gives '' and not undefined. "Ctrl+"
// fails because the empty part after the plus is no key code.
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
  // On a Mac `Mod` becomes Meta, which sorts last: "Mod+Shift+KeyG" turns into "Shift+Meta+KeyG".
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

// Whole alternatives are compared, so KeyV takes the default of moveTool but leaves Ctrl+KeyV to
// paste. Clashes count only within the same gesture, which lets pan and copyOnDrag both use Alt.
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
  // The modifiers fit here, but Space must also be among the held keys.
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

test.each([
  ['a Russian А, in the place of F', 'а', 'KeyF', 'f'],
  ['a capital', 'S', 'KeyS', 's'],
  ['a key with a name', 'PageDown', 'Numpad3', 'pagedown'],
])('a fixed command finds %s', (_name, key, code, expected) =>
  expect(commandKey({ key, code })).toBe(expected),
)

test('shortcuts are shown as people know them', () => {
  expect(formatShortcut('Ctrl+Shift+Equal / Alt+NumpadAdd')).toBe('Ctrl + Shift + + / Alt + 小键盘 +')
})

test.each([
  [
    'German',
    { KeyZ: 'y', Semicolon: 'ö', Backslash: '#', Minus: 'ß', Slash: '-', Equal: '´', BracketRight: '+' },
    'Z Ö # − +',
  ],
  ['Turkish', { Equal: '-', Minus: '*', Backslash: ',', Semicolon: 'ş' }, 'Z Ş \\ − +'],
  ['Russian', { KeyZ: 'я', Semicolon: 'ж', Backslash: '\\', Minus: '-', Equal: '=' }, 'Z ; \\ − +'],
])('a %s keyboard calls its keys by what they type', async (_name, layout, expected) => {
  vi.stubGlobal('navigator', {
    platform: '',
    keyboard: { getLayoutMap: async () => new Map(Object.entries(layout)) },
  })
  // The stub has to be in place before the fresh import, since the module asks for the layout map
  // as it loads.
  vi.resetModules()
  const fresh = await import('./shortcuts.ts')
  const keys = ['KeyZ', 'Semicolon', 'Backslash', 'Minus', 'Equal']
  expect(keys.map(fresh.formatShortcut).join(' ')).toBe(expected)
})
