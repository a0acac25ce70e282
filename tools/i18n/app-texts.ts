import { join } from 'node:path'
import { isDottedKey } from '#contracts/i18n/wording'
import { readJson, readShellTexts, readTranslations } from './catalogs.ts'

/** A text that each language translates once. */
export type AppText = {
  /** What the code looks up: the Chinese text, or an id of the shell table. */
  key: string
  chinese: string
  english: string
  /** An id stands in a language's shell table, a label of the studio's screens in both its files. */
  kind: 'id' | 'label' | 'message'
}

/** A text as a language has it. */
export type Translated = { text: AppText; value: string }

/** Every text of the app by its key; the shell's come first. */
export function readAppTexts(root: string): Map<string, AppText> {
  const chinese = readJson(join(root, 'renderer/i18n/shell-texts.zh-CN.json'))
  const texts = new Map<string, AppText>()
  for (const [key, english] of Object.entries(readShellTexts(root))) {
    const kind = isDottedKey(key) ? 'id' : 'label'
    texts.set(key, { key, chinese: chinese[key] ?? key, english, kind })
  }
  for (const { key, text } of readTranslations(root)) {
    const known = texts.get(key)
    if (!known?.english) texts.set(key, { kind: 'message', ...known, key, chinese: key, english: text })
  }
  return texts
}
