import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isDottedKey } from '#contracts/i18n/wording'
import type { AppText } from './app-texts.ts'
import { LANGUAGE_RULES, type TranslatedLanguage } from './languages.ts'
import { writeWhole } from './write-whole.ts'

export type Values = Map<string, string>

/** A language has a catalog for both processes and a table for the studio's own screens. */
export const filesOf = (language: string) => ({
  messages: `resources/locales/${language === 'zh-TW' ? 'zhTw' : language}.json`,
  shell: `renderer/i18n/shell-locales/${language}.json`,
})

/** What a language has, by key. */
export function readValues(root: string, language: TranslatedLanguage): Values {
  const { messages, shell } = filesOf(language)
  const ids = readFile(join(root, shell)).filter(([key]) => isDottedKey(key))
  return new Map([...ids, ...readFile(join(root, messages))])
}

/** Writes both files of a language, without what the app no longer says. */
export function writeValues(
  root: string,
  language: TranslatedLanguage,
  values: Values,
  texts: ReadonlyMap<string, AppText>,
) {
  const messages: Values = new Map()
  const shell: Values = new Map()
  for (const text of texts.values()) {
    const value = staysEnglish(text, language) ? text.english : values.get(text.key)
    const own = values.get(text.key)
    if (text.kind !== 'id' && own) messages.set(text.key, own)
    if (text.kind !== 'message' && value) shell.set(text.key, value)
  }
  const files = filesOf(language)
  writeCatalog(join(root, files.messages), messages)
  writeCatalog(join(root, files.shell), shell)
}

/** Most languages show the preview of a shared stage in English, as the people expect who receive the link. */
export const staysEnglish = ({ key }: AppText, language: TranslatedLanguage) =>
  !LANGUAGE_RULES[language].translatesStagePreview && key.startsWith('directorShare.')

/** One entry a line, sorted by key, so that two changes of a catalog seldom meet. */
export const catalogText = (values: Iterable<[string, string]>) => {
  const entries = [...values].sort(([one], [other]) => (one < other ? -1 : 1))
  return `${JSON.stringify(Object.fromEntries(entries), null, 2)}\n`
}

export const writeCatalog = (file: string, values: Iterable<[string, string]>) =>
  writeWhole(file, catalogText(values))

const readFile = (file: string): [string, string][] =>
  existsSync(file) ? Object.entries(JSON.parse(readFileSync(file, 'utf8')) as Record<string, string>) : []
