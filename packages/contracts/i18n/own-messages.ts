import { hasInternalErrorDetails, hasTechnicalDetails } from '#contracts/error-copy/internal-details'
import { fillPlain, type LocaleCatalog, type Message } from './message.ts'
import { compileTemplate, numericPlace, readValues } from './templates.ts'
import { applyTextRules, canonicalCustomerKey } from './wording.ts'

type Entry = [id: string, text: string]

/** `same` finds the messages that read exactly so, `filled` those that do with some values in them. */
type Finder = Record<'same' | 'filled', (text: string) => Message[]>

let findKey: Finder = { same: () => [], filled: () => [] }
const findTranslation = new Map<string, Finder>()

/**
 * Tells which messages the app itself writes: the keys of the English catalog, and their translations as other
 * languages arrive. Error texts are compared with them; whatever is none of them came from outside.
 */
export function registerOwnMessages(language: string, catalog: () => LocaleCatalog) {
  if (language === 'en') findKey = messageFinder(() => Object.keys(catalog()).map(key => [key, key]))
  findTranslation.set(
    language,
    messageFinder(() =>
      Object.entries(catalog()).flatMap(([key, text]) =>
        [...new Set([text, applyTextRules(key, text, language)])].map((shown): Entry => [key, shown]),
      ),
    ),
  )
}

/** The app's own message that a text shows, in whatever language; nothing for words from outside. */
export function ownMessage(text: string): Message | undefined {
  const finders = [findKey, ...findTranslation.values()]
  const spellings = new Set([text, canonicalCustomerKey(text)])
  // a text of one language can also fit a template of another
  for (const way of ['same', 'filled'] as const) {
    for (const find of finders) {
      const [own] = [...spellings].flatMap(find[way])
      if (own) return own
    }
  }
  return undefined
}

/** The source text behind a translation, unless several could be meant. */
export function sourceOfTranslation(text: string, languages: readonly string[]) {
  const found = languages.flatMap(language => {
    const find = findTranslation.get(language)
    const same = find?.same(text) ?? []
    return same.length ? same : (find?.filled(text) ?? [])
  })
  const sources = new Set(found.map(fillPlain))
  return sources.size === 1 ? [...sources][0] : undefined
}

/** An error page of some machine is no message of ours, and would only be slow to compare. */
const LONGEST = 1000

/** Prepares at the first question: most starts never see an error. */
function messageFinder(entriesOf: () => Entry[]): Finder {
  const entries = once(entriesOf)
  const exact = once(() => Map.groupBy(entries(), ([, text]) => text))
  const templates = once(() => templatesOf(entries()))
  return {
    same: text => (exact().get(text) ?? []).map(([id]) => ({ id, values: {} })),
    filled: text =>
      text.length > LONGEST
        ? []
        : templates().flatMap(({ id, landmark, matcher }) => {
            const values = text.includes(landmark) ? readValues(matcher(), text) : undefined
            return values && Object.entries(values).every(value => isShowable(id, value))
              ? [{ id, values }]
              : []
          }),
  }
}

/** The most telling templates first; each is compiled when a text holds its longest fixed piece. */
function templatesOf(entries: Entry[]) {
  return entries
    .filter(([, text]) => text.includes('{'))
    .map(([id, template]) => {
      const weight = weightOf(template)
      const isTelling = weightOf(id) >= TELLING && weight >= (id === template ? TELLING : TELLING / 2)
      const pieces = template.replaceAll("'", '{}').split(PLACE)
      return {
        id,
        weight,
        landmark: pieces.reduce((longest, piece) => (piece.length > longest.length ? piece : longest)),
        matcher: once(() => compileTemplate(template, isTelling ? () => '.{1,200}?' : numericPlace)),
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

/**
 * A template with fewer words than this ("{0}：{1}") would fit anybody's text, so it takes only numbers. What counts is
 * the source text: a translation may need few letters for it.
 */
const TELLING = 12

/** How much a template says beside its places, in letters; a Chinese character or a quotation mark counts as three. */
function weightOf(template: string) {
  const letters = template.replace(PLACE, '').match(/[\p{L}\p{M}“”«»「」"]/gu) ?? []
  return letters.reduce((sum, letter) => sum + (/[\p{Script=Han}“”«»「」"]/u.test(letter) ? 3 : 1), 0)
}

/** What fills a template may itself come from outside. In quotation marks or before a colon stands a user's name. */
function isShowable(id: string, [name, value]: [string, unknown]) {
  const isName = new RegExp(`[“「"]\\{${name}\\}[”」"]|\\{${name}\\}：`).test(id)
  return typeof value === 'number' || !(isName ? hasTechnicalDetails : hasInternalErrorDetails)(String(value))
}
