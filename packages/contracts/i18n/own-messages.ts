import { hasInternalErrorDetails, hasTechnicalDetails } from '#contracts/error-copy/internal-details'
import { fillPlain, type LocaleCatalog, type Message } from './message.ts'
import { compileTemplate, numericPlace, readValues } from './templates.ts'
import { canonicalCustomerKey } from './wording.ts'

type Finder = (text: string) => Message[]

let findKey: Finder = () => []
const findTranslation = new Map<string, Finder>()

/**
 * Tells which messages the app itself writes: the keys of the English catalog, and their translations as other
 * languages arrive. Error texts are compared with them; whatever is none of them came from outside.
 */
export function registerOwnMessages(language: string, catalog: () => LocaleCatalog) {
  if (language === 'en') findKey = messageFinder(() => Object.keys(catalog()).map(key => [key, key]))
  findTranslation.set(
    language,
    messageFinder(() => Object.entries(catalog())),
  )
}

/** The app's own message that a text shows, in whatever language; nothing for words from outside. */
export function ownMessage(text: string): Message | undefined {
  const [own] = [text, canonicalCustomerKey(text)].flatMap(findKey)
  if (own) return own
  for (const find of findTranslation.values()) {
    const [translated] = find(text)
    if (translated) return translated
  }
  return undefined
}

/** The source text behind a translation, unless several could be meant. */
export function sourceOfTranslation(text: string, languages: readonly string[]) {
  const found = languages.flatMap(language => findTranslation.get(language)?.(text) ?? [])
  const sources = new Set(found.map(fillPlain))
  return sources.size === 1 ? [...sources][0] : undefined
}

/** An error page of some machine is no message of ours, and would only be slow to compare. */
const LONGEST = 1000

/** Prepares at the first question: most starts never see an error. */
function messageFinder(entriesOf: () => [id: string, text: string][]): Finder {
  const tables = once(() => {
    const entries = entriesOf()
    return { exact: Map.groupBy(entries, ([, text]) => text), templates: templatesOf(entries) }
  })
  return text => {
    const { exact, templates } = tables()
    const same = exact.get(text)
    if (same) return same.map(([id]) => ({ id, values: {} }))
    if (text.length > LONGEST) return []
    return templates.flatMap(({ id, template, landmark, matcher }) => {
      const values = text.includes(landmark) ? readValues(matcher(), text) : undefined
      return values && Object.entries(values).every(value => isShowable(template, value))
        ? [{ id, values }]
        : []
    })
  }
}

/** The most telling templates first; each is compiled when a text holds its longest fixed piece. */
function templatesOf(entries: [id: string, text: string][]) {
  return entries
    .filter(([, text]) => text.includes('{'))
    .map(([id, template]) => {
      const weight = weightOf(template)
      const pieces = template.replaceAll("'", '{}').split(PLACE)
      return {
        id,
        template,
        weight,
        landmark: pieces.reduce((longest, piece) => (piece.length > longest.length ? piece : longest)),
        matcher: once(() => compileTemplate(template, weight >= TELLING ? () => '.{1,200}?' : numericPlace)),
      }
    })
    .sort((one, other) => other.weight - one.weight)
}

function once<Value>(make: () => Value) {
  let made: { value: Value } | undefined
  return () => (made ??= { value: make() }).value
}

/** A place with all its plural forms. */
const PLACE = /\{(?:[^{}]|\{[^{}]*\})*\}/g

/** A template with fewer words than this ("{0}：{1}") would fit anybody's text, so it takes only numbers. */
const TELLING = 12

/** How much a template says beside its places, in letters; a Chinese character counts as three. */
function weightOf(template: string) {
  const letters = template.replace(PLACE, '').match(/\p{L}/gu) ?? []
  return letters.reduce((sum, letter) => sum + (/\p{Script=Han}/u.test(letter) ? 3 : 1), 0)
}

/** What fills a template may itself come from outside. Between quotation marks stands a name the user gave. */
function isShowable(template: string, [name, value]: [string, unknown]) {
  const quoted = new RegExp(`[“「"]\\{${name}\\}[”」"]`).test(template)
  return typeof value === 'number' || !(quoted ? hasTechnicalDetails : hasInternalErrorDetails)(String(value))
}
