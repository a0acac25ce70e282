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
import { registerOwnMessages, sourceOfTranslation } from '#contracts/i18n/own-messages'
import { canonicalCustomerKey } from '#contracts/i18n/wording'
import { hasInternalErrorDetails } from '#contracts/error-copy/internal-details'
import { normalizeUserErrorCopy } from '#contracts/error-copy/legacy-copy'
import { readErrorText } from '#contracts/error-copy/read-error-text'
import { FAILED } from '#contracts/error-copy/user-facing-error'
import { isRecord, type JsonRecord } from '#contracts/json'

const requestLocale = new AsyncLocalStorage<string>()
let fallbackLocale = () => 'zh-CN'

/** The language of the request being served, or of the desktop outside one. */
export const getLocale = () => requestLocale.getStore() ?? fallbackLocale()

/** Everything that `work` starts speaks this language, also after its waits. */
export const runWithLocale = <Result>(locale: string, work: () => Result) => requestLocale.run(locale, work)

export function setLocaleFallback(fallback: () => string) {
  fallbackLocale = fallback
}

/** To find out takes as long as a small reply, and the page's requests all say the same. */
let latest = { header: '', locale: '' }

/** The best language we have for an `accept-language` value. */
export function resolveRequestLocale(header = '') {
  if (!header.trim()) return fallbackLocale()
  if (header !== latest.header) latest = { header, locale: bestLocale(header) }
  return latest.locale
}

function bestLocale(header: string) {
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
  return found?.locale ?? 'en'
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

/** A reply body with its error texts in the reader's language, and nothing in them that is no reader's business. */
export function localizeErrorResponse(body: unknown, status: number, acceptLanguage?: string): unknown {
  if (!isRecord(body) || (status < 400 && body.ok !== false && !body.errorExplanation)) return body
  return runWithLocale(resolveRequestLocale(acceptLanguage), () => {
    const copy = { ...body }
    const explanation = isRecord(copy.errorExplanation) ? copy.errorExplanation : undefined
    const failedTask =
      Boolean(copy.error) &&
      typeof copy.error === 'string' &&
      TASK_STATES.has(copy.status) &&
      typeof explanation?.summary === 'string'
    if (status >= 400 || copy.ok === false || failedTask) {
      if (failedTask) copy.error = explanation.summary
      localizeFields(copy, ['error', 'message'])
    }
    if (explanation) copy.errorExplanation = localizeExplanation(explanation)
    return copy
  })
}

const TASK_STATES = new Set<unknown>(['queued', 'running', 'succeeded', 'failed', 'expired', 'cancelled'])

function localizeFields(record: JsonRecord, fields: string[]) {
  for (const field of fields) {
    if (typeof record[field] === 'string') record[field] = localizeMessage(record[field])
  }
}

function localizeExplanation(explanation: JsonRecord) {
  const copy = { ...explanation }
  if (copy.source !== 'ai') {
    localizeFields(copy, ['summary', 'reason', 'action', 'billing'])
    return copy
  }
  // a model wrote reason and action in the reader's own language
  localizeFields(copy, ['summary', 'billing'])
  if ([copy.reason, copy.action].some(text => typeof text === 'string' && hasInternalErrorDetails(text))) {
    const { summary } = copy
    copy.reason = summary && summary !== translate(FAILED) ? summary : translate(UNEXPLAINED)
    copy.action = ''
  }
  return copy
}

const UNEXPLAINED = '当前未能获取足够信息，暂时无法确定具体原因。'

/** Words one error text for the current reader. */
function localizeMessage(text: string) {
  if (!text) return text
  const locale = getLocale()
  const { message, foreign } = readErrorText(text, locale, catalogOf)
  if (!foreign || locale === 'zh-CN') return translate(message)
  const general = generalText(message.id)
  if (general) return translate(general)
  return locale === 'zh-TW' ? message.id : translate(FAILED)
}

/** The cloud service adds details to some texts that no catalog can list. */
function generalText(text: string) {
  const withoutDetail = text.replace(/（[^\r\n]{0,200}）(?=，请转换后重新上传$)/, '')
  if (UNSUPPORTED_REFERENCES.includes(withoutDetail)) return withoutDetail
  if (/^当前模型不支持(?:生成模式 |“.{1,80}”生成模式$)/.test(text)) return '当前模型不支持这个生成模式'
  if (/^(?:“标准”|“节省模式”)生成模式不支持 /.test(text)) return '当前模式不支持这个分辨率'
  return undefined
}

const UNSUPPORTED_REFERENCES = [
  '当前模型不支持这个参考图片格式，请转换后重新上传',
  '当前模型不支持这个参考图片容器格式，请转换后重新上传',
  '当前模型不支持这个参考图片编码，请转换后重新上传',
  '当前模型不支持这个参考视频格式，请转换后重新上传',
  '当前模型不支持这个参考视频容器格式，请转换后重新上传',
  '当前模型不支持这个参考视频编码，请转换后重新上传',
  '当前模型不支持这个参考音频格式，请转换后重新上传',
  '当前模型不支持这个参考音频容器格式，请转换后重新上传',
  '当前模型不支持这个参考音频编码，请转换后重新上传',
]

/** The message key behind a text that may have been translated before it was stored or sent. */
export function canonicalErrorMessage(text: string, acceptLanguage?: string) {
  const current = normalizeUserErrorCopy(text)
  if (current !== text || Object.hasOwn(catalogOf('en') ?? {}, text)) return current
  const locale = acceptLanguage === undefined ? getLocale() : resolveRequestLocale(acceptLanguage)
  catalogOf(locale)
  const source = sourceOfTranslation(text, [...new Set([locale, 'en'])])
  return source === undefined ? text : normalizeUserErrorCopy(source)
}

const catalogs = new Map<string, LocaleCatalog | undefined>()
registerOwnMessages('en', () => catalogOf('en') ?? {})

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
    const catalog: LocaleCatalog = JSON.parse(readFileSync(file, 'utf8'))
    if (locale !== 'en') registerOwnMessages(locale, () => catalog)
    return catalog
  } catch {
    return undefined // a language without a catalog falls back
  }
}
