import { watch } from 'vue'
import {
  fillPlaces,
  formatMessagePattern,
  ownText,
  type LocaleCatalog,
  type MessageValues,
} from '#contracts/i18n/message'
import { applyTextRules, canonicalCustomerKey } from '#contracts/i18n/wording'
import { byLanguage, createCatalogs } from './catalogs.ts'
import { currentMessageLanguage } from './message-runtime.ts'
import english from './shell-texts.en.json'
import chinese from './shell-texts.zh-CN.json'

/** A text of the studio's own screens: an id of the shell table, or a Chinese label. */
export type ShellKey = keyof typeof english

const catalogs = createCatalogs(
  byLanguage(import.meta.glob<LocaleCatalog>('./shell-locales/*.json', { import: 'default' })),
)

watch(currentMessageLanguage, catalogs.load, { immediate: true, flush: 'sync' })

/** Settles when the studio's own screens can be shown in a language, as far as its table can be had. */
export const loadShellCatalog = catalogs.load

/** A shell text in the interface language, for a key that comes with data. */
const translateShellText = (key: string, values?: MessageValues) =>
  translateShell(currentMessageLanguage(), key, values)

/** A shell text in the interface language. */
export const t: (key: ShellKey, values?: MessageValues) => string = translateShellText

/** Whether a text is one that a screen of the studio shows in the interface language. */
export const isShellText = (text: string) =>
  Object.keys(english).some(key => translateShellText(key) === text)

export function translateShell(language: string, originalKey: string, values: MessageValues = {}) {
  const key = canonicalCustomerKey(originalKey)
  const fallback = language === 'zh-CN' || language === 'zh-TW' ? chinese : english
  const found = ownText(catalogs.of(language), key) ?? ownText(fallback, key)
  const text = applyTextRules(key, found ?? key, language)
  if (!/\{\s*\w+\s*,\s*(?:plural|select|selectordinal)\b/.test(text)) return fillPlaces(text, values)
  try {
    return formatMessagePattern(text, values, language)
  } catch {
    return fillPlaces(text, values) // readable all the same
  }
}
