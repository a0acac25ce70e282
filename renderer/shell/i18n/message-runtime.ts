import { shallowReactive } from 'vue'
import { normalizeLanguage, type LanguageCode } from '#contracts/i18n/languages'
import {
  fillText,
  lookUp,
  msg,
  type LocaleCatalog,
  type Message,
  type MessageValues,
} from '#contracts/i18n/message'
import { applyTextRules, canonicalCustomerKey } from '#contracts/i18n/wording'

const state = shallowReactive({ language: 'zh-CN' as LanguageCode, revision: 0 })
const tables = new Map<string, LocaleCatalog>()

export const currentMessageLanguage = () => state.language

export function setMessageLanguage(tag: string) {
  state.language = normalizeLanguage(tag) ?? 'zh-CN'
}

/** The text of a key or `msg` record. Views that call it are drawn again when the language or its table changes. */
export function translateMessage(
  message: string | Message,
  values?: MessageValues,
  language: LanguageCode = state.language,
) {
  void state.revision
  const { id, values: own } = typeof message === 'string' ? { id: message } : message
  const key = canonicalCustomerKey(id)
  const text = applyTextRules(
    key,
    lookUp(key, language, code => tables.get(code)),
    language,
  )
  return fillText(text, key, values ?? own, language)
}

/** The text of a key or `msg` record in the interface language. */
export const translateUi = (message: string | Message, values?: MessageValues) =>
  translateMessage(message, values)

/** Writes a text in the interface language: translateFormat`保存${name}失败`. */
export const translateFormat = (pieces: TemplateStringsArray, ...values: unknown[]) =>
  translateMessage(msg(pieces, ...values))
