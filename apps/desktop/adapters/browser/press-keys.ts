import type { Keyboard, KeyInput } from 'puppeteer-core'
import { failure } from '#contracts/errors'
import { MODIFIERS } from './browser-protocol.ts'

const ALIASES = new Map([
  ['Ctrl', 'Control'],
  ['Cmd', 'Meta'],
  ['Command', 'Meta'],
])

/** Presses what a text such as "Enter" or "Ctrl+Shift+K" names. */
export async function pressKeys(
  keyboard: Pick<Keyboard, 'down' | 'up' | 'press'>,
  text: string,
  signal?: AbortSignal,
) {
  const modifiers = (text === '+' ? [text] : text.split('+')).map(
    name => ALIASES.get(name) ?? name,
  ) as KeyInput[]
  const key = modifiers.pop()
  if (!key || !modifiers.every(name => MODIFIERS.some(known => known === name)))
    throw failure('按键格式无效，例如 Enter 或 Control+A', 400)

  await using held = new AsyncDisposableStack()
  for (const modifier of modifiers) {
    signal?.throwIfAborted()
    await keyboard.down(modifier)
    held.defer(() => keyboard.up(modifier).catch(() => {})) // the key may have closed its page
  }
  signal?.throwIfAborted()
  await keyboard.press(key).catch(error => {
    throw isUnknownKey(error)
      ? failure('不支持此按键，请使用 Enter、Backspace、方向键或 Control+A 等组合', 400)
      : error
  })
}

export const isUnknownKey = (error: unknown) => (error as Error).message?.startsWith('Unknown key:')
