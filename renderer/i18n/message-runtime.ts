import { shallowRef } from 'vue'
import { isChineseLanguage, normalizeLanguage, type LanguageCode } from '#contracts/i18n/languages'
import {
  fillText,
  lookUp,
  msg,
  type LocaleCatalog,
  type Message,
  type MessageValues,
} from '#contracts/i18n/message'
import { registerOwnMessages } from '#contracts/i18n/own-messages'
import { applyTextRules, canonicalCustomerKey } from '#contracts/i18n/wording'
import { byLanguage, createCatalogs } from './catalogs.ts'

const catalogs = createCatalogs(
  byLanguage(import.meta.glob<LocaleCatalog>('../../resources/locales/*.json', { import: 'default' })),
  (code, table) => registerOwnMessages(code, () => table),
)
const language = shallowRef<LanguageCode>('zh-CN')

export const messageCatalog = catalogs.of

export const currentMessageLanguage = () => language.value

/** Switches the language; texts change when its table arrives. */
export function setMessageLanguage(tag: string) {
  language.value = normalizeLanguage(tag) ?? 'zh-CN'
  void loadMessageCatalog(language.value)
}

/** Until then the first screen has come, which should have the line for itself. */
const LATER_MS = 1000

/**
 * Settles when texts can be shown in a language, as far as they can be had. The English table follows every other: it
 * fills gaps, and tells which error texts are the app's own.
 */
export async function loadMessageCatalog(code: string) {
  if (code !== 'en') setTimeout(catalogs.load, LATER_MS, 'en')
  await catalogs.load(code)
  if (!catalogs.of(code) && !isChineseLanguage(code)) await catalogs.load('en')
}

/** The text of a key or `msg` record. Views that call it follow the language by themselves. */
export function translateMessage(
  message: string | Message,
  values?: MessageValues,
  code: LanguageCode = language.value,
) {
  const { id, values: own } = typeof message === 'string' ? { id: message } : message
  const key = canonicalCustomerKey(id)
  const text = applyTextRules(key, lookUp(key, code, catalogs.of), code)
  return fillText(text, key, values ?? own, code)
}

/** The text of a key or `msg` record in the interface language. */
export const translateUi = (message: string | Message, values?: MessageValues) =>
  translateMessage(message, values)

/** Where the word that fits in Chinese would mislead in its translations, other languages show another text. */
export const translateEither = (chinese: string, others: string) =>
  translateUi(isChineseLanguage(language.value) ? chinese : others)

/** Writes a text in the interface language: translateFormat`保存${name}失败`. */
export const translateFormat = (pieces: TemplateStringsArray, ...values: unknown[]) =>
  translateMessage(msg(pieces, ...values))
