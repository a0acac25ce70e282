import { AsyncLocalStorage } from 'node:async_hooks'
import { readFileSync } from 'node:fs'
import { normalizeLocale } from '#contracts/i18n/languages'
import {
  fillText,
  lookUp,
  msg,
  type LocaleCatalog,
  type Message,
  type MessageValues,
} from '#contracts/i18n/message'
import { canonicalCustomerKey } from '#contracts/i18n/wording'

export { canonicalCustomerKey, normalizeLocale }

const requestLocale = new AsyncLocalStorage<string>()
let fallbackLocale = () => 'zh-CN'

/** The language of the request being served, or of the desktop outside one. */
export const getLocale = () => requestLocale.getStore() ?? fallbackLocale()

/** Everything that `work` starts speaks this language, also after its waits. */
export const runWithLocale = <Result>(locale: string, work: () => Result) => requestLocale.run(locale, work)

export function setLocaleFallback(fallback: () => string) {
  fallbackLocale = fallback
}

/** The best language we have for an `accept-language` value. */
export function resolveRequestLocale(header = '') {
  const wanted = header
    .split(',')
    .map(entry =>
      /^([a-z]{1,8}(?:-[a-z\d]{1,8})*)(?:\s*;\s*q=(0(?:\.\d{0,3})?|1(?:\.0{0,3})?))?$/i.exec(entry.trim()),
    )
    .flatMap(match => {
      const locale = match && normalizeLocale(match[1]!)
      const weight = Number(match?.[2] ?? 1)
      return locale && weight ? [{ locale, weight }] : []
    })
    .sort((one, other) => other.weight - one.weight)
  const found = wanted.find(({ locale }) => locale === 'zh-CN' || catalogOf(locale))
  return found?.locale ?? (header.trim() ? 'en' : fallbackLocale())
}

/** The text of a key or `msg` record in the current language. */
export function translate(message: string | Message, values?: MessageValues) {
  const { id, values: own } = typeof message === 'string' ? { id: message } : message
  const key = canonicalCustomerKey(id)
  const locale = getLocale()
  return fillText(lookUp(key, locale, catalogOf), key, values ?? own, locale)
}

/** Writes a text in the current language: t`已保存${count}个文件`. */
export const t = (pieces: TemplateStringsArray, ...values: unknown[]) => translate(msg(pieces, ...values))

/** A reply body with its error texts in the reader's language. */
export function localizeErrorResponse(body: unknown, status: number, acceptLanguage?: string): unknown {
  if (typeof body !== 'object' || body === null || Array.isArray(body)) return body
  return runWithLocale(resolveRequestLocale(acceptLanguage), () => {
    const copy: Record<string, unknown> = { ...body }
    if (status >= 400 || copy.ok === false) {
      for (const field of ['error', 'message']) {
        if (typeof copy[field] === 'string') copy[field] = translate(copy[field])
      }
    }
    return copy
  })
}

export const REPLY_LANGUAGE_RULE = '使用和用户相同的语言进行回复。'

/** A system prompt that asks the model to answer in the user's language. */
export function withReplyLanguage(prompt: string) {
  const text = prompt.trim()
  if (text.includes(REPLY_LANGUAGE_RULE)) return text
  return text ? `${text}\n\n${REPLY_LANGUAGE_RULE}` : REPLY_LANGUAGE_RULE
}

const catalogs = new Map<string, LocaleCatalog | undefined>()

function catalogOf(locale: string) {
  if (!catalogs.has(locale)) catalogs.set(locale, readCatalog(locale))
  return catalogs.get(locale)
}

function readCatalog(locale: string): LocaleCatalog | undefined {
  if (locale === 'zh-CN') return undefined
  const file = new URL(
    `../../resources/locales/${locale === 'zh-TW' ? 'zhTw' : locale}.json`,
    import.meta.url,
  )
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return undefined // a language without a catalog falls back
  }
}
