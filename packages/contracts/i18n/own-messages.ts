import { hasInternalErrorDetails, hasTechnicalDetails } from '#contracts/error-copy/internal-details'
import { fillPlain, type LocaleCatalog, type Message } from './message.ts'
import { compileTemplate, numericPlace, readValues } from './templates.ts'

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
  const [own] = findKey(text)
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

/** Prepares its patterns at the first question: most starts never see an error. */
function messageFinder(entriesOf: () => [id: string, text: string][]): Finder {
  let prepared: ReturnType<typeof prepare> | undefined
  return text => {
    prepared ??= prepare(entriesOf())
    const exact = prepared.exact.get(text)
    if (exact) return exact.map(id => ({ id, values: {} }))
    return prepared.templates.flatMap(({ id, template, matcher }) => {
      const values = readValues(matcher, text)
      return values && Object.entries(values).every(value => isShowable(template, value))
        ? [{ id, values }]
        : []
    })
  }
}

function prepare(entries: [id: string, text: string][]) {
  const exact = new Map<string, string[]>()
  for (const [id, text] of entries) exact.set(text, [...(exact.get(text) ?? []), id])
  const templates = entries
    .filter(([, text]) => text.includes('{'))
    .map(([id, template]) => ({ id, template, weight: weightOf(template) }))
    .sort((one, other) => other.weight - one.weight)
    .flatMap(entry => {
      const place = entry.weight >= TELLING ? () => '.{1,200}?' : numericPlace
      const matcher = compileTemplate(entry.template, place)
      return matcher ? [{ ...entry, matcher }] : []
    })
  return { exact, templates }
}

/** A template with fewer words than this ("{0}：{1}") would fit anybody's text, so it takes only numbers. */
const TELLING = 12

/** How much a template says beside its places, in letters; a Chinese character counts as three. */
function weightOf(template: string) {
  const letters = template.replace(/\{[^{}]*\}/g, '').match(/\p{L}/gu) ?? []
  return letters.reduce((sum, letter) => sum + (/\p{Script=Han}/u.test(letter) ? 3 : 1), 0)
}

/** What fills a template may itself come from outside. Between quotation marks stands a name the user gave. */
function isShowable(template: string, [name, value]: [string, unknown]) {
  const quoted = new RegExp(`[“「"]\\{${name}\\}[”」"]`).test(template)
  return typeof value === 'number' || !(quoted ? hasTechnicalDetails : hasInternalErrorDetails)(String(value))
}
