import { IntlMessageFormat } from 'intl-messageformat'
import { intlLocale } from './languages.ts'

export type MessageValues = Record<string, unknown>

/** A text with values in it: the key that translations are stored under, and what fills its places. */
export type Message = { id: string; values: MessageValues }

/** Translations of one language: simplified-Chinese source text to ICU pattern. */
export type LocaleCatalog = Readonly<Record<string, string>>

/** Writes a text with values in it: msg`保存${name}失败`. */
export function msg(pieces: TemplateStringsArray, ...values: unknown[]): Message {
  if (!values.length) return { id: pieces[0]!, values: {} }
  return { id: messageKey(pieces), values: { ...values } }
}

/** The key of a template: its literal pieces in ICU quoting, with {0}, {1} … between them. */
export function messageKey(pieces: readonly string[]) {
  return pieces.map(quoteIcu).reduce((key, piece, index) => `${key}{${index - 1}}${piece}`)
}

/** The source text with its values in it. */
export const fillPlain = ({ id, values }: Message) => fillText(id, id, values, 'zh-CN')

const quoteIcu = (text: string) => text.replaceAll("'", "''").replace(/[{}]+/g, "'$&'")

/** What a catalog holds for a key. Only Chinese readers are better served by the key than by English. */
export function lookUp(
  key: string,
  language: string,
  catalogOf: (language: string) => LocaleCatalog | undefined,
) {
  const chinese = language === 'zh-CN' || language === 'zh-TW'
  return ownText(catalogOf(language), key) ?? (chinese ? undefined : ownText(catalogOf('en'), key)) ?? key
}

/** What a catalog holds for a key; a value that is no text counts as missing. */
export function ownText(catalog: LocaleCatalog | undefined, key: string) {
  const text = catalog && Object.hasOwn(catalog, key) ? catalog[key] : undefined
  return typeof text === 'string' ? text : undefined
}

/** Fills a text; a translation that doesn't fit its values gives way to the key. */
export function fillText(text: string, key: string, values: MessageValues | undefined, language: string) {
  if (!values || !Object.keys(values).length) return text
  for (const pattern of [text, key]) {
    try {
      return formatMessagePattern(pattern, values, language)
    } catch {
      continue // a broken pattern must not cost the reader the text
    }
  }
  return fillPlaces(key, values)
}

/** Puts values into simple {name} places and leaves everything else as written. */
export function fillPlaces(text: string, values: MessageValues) {
  return text.replace(/\{(\w+)\}/g, (place, name: string) =>
    Object.hasOwn(values, name) ? String(values[name] ?? '') : place,
  )
}

const formatters = new Map<string, IntlMessageFormat>()
const MOST_FORMATTERS = 2000

/** Formats an ICU pattern; throws when the pattern or the values don't fit. */
export function formatMessagePattern(pattern: string, values: MessageValues, language: string) {
  const cacheKey = `${language}\0${pattern}`
  let formatter = formatters.get(cacheKey)
  if (!formatter) {
    formatter = new IntlMessageFormat(pattern, intlLocale(language), undefined, { ignoreTag: true })
    if (formatters.size >= MOST_FORMATTERS) formatters.delete(formatters.keys().next().value!)
    formatters.set(cacheKey, formatter)
  }
  const plain = Object.entries(values).map(([name, value]) => [
    name,
    typeof value === 'number' || value instanceof Date ? value : String(value ?? ''),
  ])
  const result = formatter.format(Object.fromEntries(plain))
  return Array.isArray(result) ? result.join('') : String(result)
}
