import type { KeyInput, Page } from 'puppeteer-core'

/** Together, as for a shortcut: the first is held longest. */
export async function pressKeys({ keyboard }: Page, ...keys: KeyInput[]) {
  for (const key of keys) await keyboard.down(key)
  for (const key of keys.toReversed()) await keyboard.up(key)
}
