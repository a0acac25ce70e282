import { shallowRef } from 'vue'
import { isRecord } from '#contracts/json'
import { translateUi } from '#renderer/i18n'
import { onMac } from '#renderer/page'

/**
 * A shortcut is text: alternatives separated by " / ", each of them modifiers and at most one key joined by "+", as in
 * "Ctrl+KeyG / Alt+KeyG". Empty text means none. A key is named as on an American keyboard, after the letter or sign
 * that it types, wherever the user's own keyboard has it.
 */
type ShortcutRow = {
  id: string
  label: string
  /** Acts while its keys are held. */
  hold?: true
  /** Changes what a pointer gesture does. */
  gesture?: 'drag' | 'wheel'
  /** `Mod` is the system's main modifier. */
  keys: string
}

const rows = [
  { id: 'group', label: '成组', keys: 'Mod+KeyG / Alt+KeyG' },
  { id: 'mergeGroup', label: '合并分组', keys: 'Mod+Alt+KeyG' },
  { id: 'ungroup', label: '解组', keys: 'Mod+Shift+KeyG / Alt+Shift+KeyG' },
  { id: 'addNode', label: '新建节点', keys: 'Tab' },
  { id: 'copyOnDrag', label: '节点复制', hold: true, gesture: 'drag', keys: 'Alt' },
  { id: 'duplicate', label: '复制节点和连线', keys: 'Mod+KeyD' },
  { id: 'duplicateOnDrag', label: '创建副本', hold: true, gesture: 'drag', keys: 'Mod+Alt' },
  { id: 'zoomIn', label: '放大', keys: 'Mod+Equal / Mod+Shift+Equal' },
  { id: 'zoomOut', label: '缩小', keys: 'Mod+Minus' },
  { id: 'fitView', label: '适应画布', keys: 'Mod+Digit0' },
  { id: 'zoom', label: '鼠标滚轮', hold: true, gesture: 'wheel', keys: 'Ctrl' },
  { id: 'pan', label: '键盘与鼠标', hold: true, keys: 'Space' },
  { id: 'moveTool', label: '移动', keys: 'KeyV' },
  { id: 'handTool', label: '抓手工具', keys: 'KeyH' },
  { id: 'arrange', label: '整理画布', keys: 'Alt+Shift+KeyF' },
  { id: 'undo', label: '撤销', keys: 'Mod+KeyZ' },
  { id: 'redo', label: '重做', keys: 'Mod+Shift+KeyZ' },
  { id: 'search', label: '画布节点搜索', keys: 'Mod+KeyF' },
  { id: 'delete', label: '删除', keys: 'Backspace' },
  { id: 'copy', label: '复制到剪贴板', keys: 'Mod+KeyC' },
  { id: 'paste', label: '粘贴节点', keys: 'Mod+KeyV' },
] as const satisfies ShortcutRow[]

export type CanvasShortcutId = (typeof rows)[number]['id']
export type CanvasShortcuts = Record<CanvasShortcutId, string>
export type ShortcutAction = Omit<ShortcutRow, 'keys'> & { id: CanvasShortcutId }

export const canvasShortcutCatalog: readonly ShortcutAction[] = rows

const modifiers = ['Ctrl', 'Alt', 'Shift', 'Meta']

/** Keys that are shown by another name than their code. */
const keyTexts: Record<string, string> = {
  Meta: onMac ? '⌘' : 'Win',
  Escape: 'Esc',
  Backspace: '⌫',
  ArrowLeft: '←',
  ArrowRight: '→',
  ArrowUp: '↑',
  ArrowDown: '↓',
  Minus: '−',
  Equal: '+',
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  Comma: ',',
  Period: '.',
  Slash: '/',
  Backquote: '`',
  Numpad0: '小键盘 0',
  Numpad1: '小键盘 1',
  Numpad2: '小键盘 2',
  Numpad3: '小键盘 3',
  Numpad4: '小键盘 4',
  Numpad5: '小键盘 5',
  Numpad6: '小键盘 6',
  Numpad7: '小键盘 7',
  Numpad8: '小键盘 8',
  Numpad9: '小键盘 9',
  NumpadAdd: '小键盘 +',
  NumpadSubtract: '小键盘 -',
  NumpadMultiply: '小键盘 *',
  NumpadDivide: '小键盘 /',
  NumpadDecimal: '小键盘 .',
  NumpadEnter: '小键盘 Enter',
  NumpadEqual: '小键盘 =',
}

const otherKeys =
  /^(Key[A-Z]|Digit\d|F([1-9]|1\d|2[0-4])|Space|Enter|Tab|Delete|Home|End|Page(Up|Down)|Insert|(Caps|Num|Scroll)Lock|Pause|PrintScreen)$/

/** The form in which shortcuts are stored and compared; nothing when the text is no shortcut. */
export function normalizeShortcut(text: string) {
  if (!text.trim()) return ''
  const alternatives = text.split('/').map(normalizeAlternative)
  return alternatives.includes(undefined) ? undefined : [...new Set(alternatives)].join(' / ')
}

function normalizeAlternative(text: string) {
  const parts = text.split('+').map(part => part.trim())
  const keys = parts.filter(part => !modifiers.includes(part))
  const valid = new Set(parts).size === parts.length && keys.length <= 1 && keys.every(isKeyCode)
  return valid ? [...modifiers.filter(name => parts.includes(name)), ...keys].join('+') : undefined
}

const isKeyCode = (text: string) => Object.hasOwn(keyTexts, text) || otherKeys.test(text)

export const splitShortcutAlternatives = (text: string) =>
  text
    .split('/')
    .map(alternative => alternative.trim())
    .filter(Boolean)

export const isModifierOnly = (alternative: string) =>
  alternative !== '' && alternative.split('+').every(part => modifiers.includes(part.trim()))

/** A drag takes modifiers only, a command never does; what is held may be either. */
export function isShortcutAllowed({ hold, gesture }: Pick<ShortcutAction, 'hold' | 'gesture'>, text: string) {
  const alternatives = splitShortcutAlternatives(text)
  if (gesture === 'drag') return alternatives.every(isModifierOnly)
  return hold === true || !alternatives.some(isModifierOnly)
}

export const defaultCanvasShortcuts = shortcutDefaults(onMac)

export function shortcutDefaults(mac: boolean) {
  const entries = rows.map(({ id, keys }) => [
    id,
    normalizeShortcut(keys.replaceAll('Mod', mac ? 'Meta' : 'Ctrl')),
  ])
  return Object.fromEntries(entries) as CanvasShortcuts
}

/** What is in force: the user's own shortcuts, and each default that none of them has taken over. */
export function effectiveShortcuts(stored: unknown, defaults = defaultCanvasShortcuts) {
  const custom = customShortcuts(stored)
  const taken = canvasShortcutCatalog.flatMap(({ id, gesture }) =>
    splitShortcutAlternatives(custom[id] ?? '').map(alternative => `${gesture} ${alternative}`),
  )
  const entries = canvasShortcutCatalog.map(({ id, gesture }) => {
    const clashes = splitShortcutAlternatives(defaults[id]).some(alternative =>
      taken.includes(`${gesture} ${alternative}`),
    )
    return [id, custom[id] ?? (clashes ? '' : defaults[id])]
  })
  return Object.fromEntries(entries) as CanvasShortcuts
}

function customShortcuts(stored: unknown) {
  const custom: Partial<CanvasShortcuts> = {}
  if (!isRecord(stored)) return custom
  for (const action of canvasShortcutCatalog) {
    const text = stored[action.id]
    const shortcut = typeof text === 'string' ? normalizeShortcut(text) : undefined
    if (shortcut !== undefined && isShortcutAllowed(action, shortcut)) custom[action.id] = shortcut
  }
  return custom
}

type ModifierFlags = Pick<KeyboardEvent, 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey'>

const pressedModifiers = (event: ModifierFlags) =>
  modifiers.filter((_name, index) => [event.ctrlKey, event.altKey, event.shiftKey, event.metaKey][index])

type PressedKey = Pick<KeyboardEvent, 'key' | 'code'>

const signs: Record<string, string> = {
  '-': 'Minus',
  '=': 'Equal',
  '+': 'Equal',
  '[': 'BracketLeft',
  ']': 'BracketRight',
  '\\': 'Backslash',
  ';': 'Semicolon',
  "'": 'Quote',
  ',': 'Comma',
  '.': 'Period',
  '/': 'Slash',
  '`': 'Backquote',
}

/** The key's name in a shortcut. What types neither a Latin letter nor such a sign goes by its position. */
export function shortcutKey({ key, code }: PressedKey) {
  if (/^[a-z]$/i.test(key)) return `Key${key.toUpperCase()}`
  return code.startsWith('Numpad') ? code : (signs[key] ?? code)
}

/** The key's name in commands that can't be chosen, such as Ctrl+F: a small letter, or what the key calls itself. */
export const commandKey = (event: PressedKey) =>
  /^Key([A-Z])$/.exec(shortcutKey(event))?.[1]!.toLowerCase() ?? event.key.toLowerCase()

export function shortcutFromEvent(event: ModifierFlags & PressedKey) {
  const modifierKey = ['Control', 'Alt', 'Shift', 'Meta'].includes(event.key)
  return [...pressedModifiers(event), ...(modifierKey ? [] : [shortcutKey(event)])].join('+')
}

export const matchesShortcut = (event: KeyboardEvent, text: string) =>
  event.type !== 'keyup' && splitShortcutAlternatives(text).includes(shortcutFromEvent(event))

/** Whether the keys of a hold shortcut are down, given the names of all held keys. */
export function matchesHeldShortcut(event: ModifierFlags, text: string, heldKeys: ReadonlySet<string>) {
  const pressed = pressedModifiers(event).join('+')
  return splitShortcutAlternatives(text).some(alternative => {
    const parts = alternative.split('+')
    const key = parts.find(part => !modifiers.includes(part))
    const wanted = parts.filter(part => part !== key).join('+')
    return wanted === pressed && (key === undefined || heldKeys.has(key))
  })
}

export const formatShortcut = (text: string) =>
  splitShortcutAlternatives(text)
    .map(alternative => alternative.split('+').map(formatKey).join(' + '))
    .join(' / ')

const formatKey = (part: string) =>
  ownSign(part) ?? translateUi(keyTexts[part] ?? part.replace(/^(Key|Digit)/, ''))

/** What the keys of this keyboard type, by their position; nothing before the browser has told. */
const layout = shallowRef<ReadonlyMap<string, string>>()
type KeyboardLayouts = { keyboard?: { getLayoutMap(): Promise<ReadonlyMap<string, string>> } }
const { keyboard } = globalThis.navigator as KeyboardLayouts
keyboard?.getLayoutMap().then(
  map => (layout.value = map),
  () => {}, // keys are called as on an American keyboard then
)

/** What a keyboard has in the place of a sign that it lacks, such as Ö or #. */
function ownSign(key: string) {
  const own = layout.value?.get(key)
  const isTyped = (sign: string) => [...layout.value!.values()].includes(sign)
  const names = Object.keys(signs).filter(sign => signs[sign] === key)
  if (!own || own in signs || !names.length || names.some(isTyped)) return undefined
  // keyboards of other scripts have the American signs as well
  return /^(\p{Script=Latin}|\P{L})$/u.test(own) ? own.toUpperCase() : undefined
}
