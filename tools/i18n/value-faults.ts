/*
 * Checks one translated value against its source and returns the faults as phrases. An empty or
 * unparsable value ends the check with that single fault; otherwise readPieces splits it into
 * literals, places and plurals, and five independent checks add their faults in turn. Checks of
 * language and script see the joined literals, so place names can't pass for foreign words, while
 * form and kept names are judged on the raw value. withEdges also supplies the spacing that
 * formFaults compares with.
 */
import { IntlMessageFormat } from 'intl-messageformat'
import type { AppText } from './app-texts.ts'
import { LANGUAGE_RULES, type LanguageRules, type TranslatedLanguage } from './languages.ts'

/** What is wrong with a translation, in words for its translator; nothing for a sound one. */
export function faultsOfValue(
  text: AppText,
  value: string,
  language: TranslatedLanguage,
  latinWords: readonly string[] = [],
): string[] {
  if (!value.trim()) return ['is empty']
  const rules = LANGUAGE_RULES[language]
  const pieces = readPieces(text, value)
  // A string is the parser's complaint. Without pieces the later checks have nothing to work on,
  // so it stands alone.
  if (typeof pieces === 'string') return [pieces]
  const written = pieces.literals.join('')
  return [
    ...placeFaults(text, pieces, language),
    ...formFaults(text, value, language),
    ...keptFaults(text, value),
    ...languageFaults(text.chinese, written, rules),
    ...scriptFaults(text, written, language, latinWords),
  ]
}

type Pieces = { literals: string[]; places: string[]; plurals: { name: string; branches: string[] }[] }
/**
 * The part of the parser's tree used here: `value` is the text of a literal, but the name of an
 * argument or plural.
 */
type Element = { type: number; value: string; options?: Record<string, { value: Element[] }> }
const LITERAL = 0
const ARGUMENT = 1
const PLURAL = 6

/**
 * The g flag is required by matchAll, and the group makes split return the names too.
 */
const PLACE = /\{(\w+)\}/g
const hasPlural = (text: string) => /\{\s*\w+\s*,/.test(text)

/** Reads a value as the app will: only texts with places are patterns, and of the shell's only plurals. */
function readPieces({ chinese, kind }: AppText, value: string): Pieces | string {
  const places = [...value.matchAll(PLACE)].map(([, name]) => name!)
  // Such a value is never parsed, so an apostrophe or a lone brace in it can't fail.
  if (!chinese.match(PLACE) && !hasPlural(chinese)) return { literals: [value], places: [], plurals: [] }
  if (kind === 'id' && !hasPlural(value)) {
    // Splitting on a pattern with a group alternates text and name: “共 {count} 张” gives “共 ”,
    // “count”, “ 张”, so the even indexes are the literals.
    return { literals: value.split(PLACE).filter((_, index) => index % 2 === 0), places, plurals: [] }
  }
  const found: Pieces = { literals: [], places: [], plurals: [] }
  // Goes down into the branches of a plural, so their literals and places land in the same flat
  // lists. Other elements, such as the # of a plural, add nothing.
  const read = (elements: Element[]) => {
    for (const { type, value: name, options } of elements) {
      if (type === LITERAL) found.literals.push(name)
      else if (type === ARGUMENT) found.places.push(name)
      else if (type === PLURAL) {
        found.plurals.push({ name, branches: Object.keys(options!) })
        for (const branch of Object.values(options!)) read(branch.value)
      }
    }
  }
  try {
    // With ignoreTag, angle brackets stay literal text instead of being parsed as tags.
    read(new IntlMessageFormat(value, 'en', undefined, { ignoreTag: true }).getAst() as Element[])
  } catch (error) {
    return `doesn’t parse: ${error instanceof Error ? error.message : String(error)}`
  }
  return found
}

function placeFaults({ chinese, kind }: AppText, { places, plurals }: Pieces, language: string) {
  const counted = /\{(\w+),/.exec(chinese)?.[1]
  const wanted = [...chinese.matchAll(PLACE)].map(([, name]) => name!)
  if (!plurals.length) {
    if (counted) return [`counts with {${counted}, plural, …}`]
    // Sorting lets a language put its places in another order, yet each must occur as often as in
    // the source: “name, count” passes for “count, name”, “count, count” doesn't.
    const same = wanted.toSorted().join() === places.toSorted().join()
    return same ? [] : [`holds {${places.join('} {')}} instead of {${wanted.join('} {')}}`]
  }
  if (kind !== 'id') return ['counts with one wording: no plural here']
  // English has “one” and “other”, so a branch “few” would be a fault there; exact branches such
  // as “=0” pass everywhere. The plural must count by the source's plural or, if it has none, by
  // its first place.
  const categories = new Intl.PluralRules(language).resolvedOptions().pluralCategories as string[]
  return plurals.flatMap(({ name, branches }) => [
    ...(name === (counted ?? wanted[0]) ? [] : [`counts {${name}} instead of {${counted ?? wanted[0]}}`]),
    ...branches
      .filter(branch => !categories.includes(branch) && !branch.startsWith('='))
      .map(branch => `has a plural branch “${branch}”; the language has ${categories.join(', ')}`),
  ])
}

/**
 * The joiners U+200C and U+200D are left out, because some languages need them; languageFaults
 * judges those.
 */
const INVISIBLE = /[\u00ad\u061c\u200b\u200e\u200f\u202a-\u202e\u2066-\u2069\ufeff]/

/** Texts that are joined to others begin or end with a space; Chinese and Japanese need fewer of them. */
export function withEdges({ chinese, english }: AppText, value: string, language: string) {
  const edge = (pattern: RegExp) => {
    // The source's own space wins, then the English one. With “共” and “ images”, “Bilder” becomes
    // “ Bilder”, but a Japanese value stays bare. Both patterns match even an empty text, so exec
    // never gives null.
    const [own, other] = [chinese, language === 'ja' ? '' : english].map(text => pattern.exec(text)![0])
    return own! || other!
  }
  return edge(/^\s*/) + value.trim() + edge(/\s*$/)
}

function formFaults(text: AppText, value: string, language: string) {
  const { chinese } = text
  const breaks = (text: string) => text.split('\n').length - 1
  return [
    value !== value.normalize('NFC') && 'isn’t in Unicode’s composed form (NFC)',
    INVISIBLE.test(value) && 'holds an invisible mark',
    value.includes('\t') && 'holds a tab',
    breaks(value) !== breaks(chinese) && `has ${breaks(value)} line breaks instead of ${breaks(chinese)}`,
    value !== withEdges(text, value, language) && 'begins or ends with other white space than the source',
    /(?![0-9])\p{Nd}/u.test(value) && 'has digits other than 0 to 9',
  ].filter(fault => fault !== false)
}

/**
 * A lone 0 or 1 needn't be kept, as “1 张” may become “an image”. Numbers before 万 or 亿 are exempt
 * too, since “3 万” may turn into 30,000. “16:9” is matched as a whole.
 */
const NUMBERS = /(?<![\w.])(?:\d{2,}|[2-9])(?:[.:]\d+)*(?![\w\s]*[万亿])(?!\w)/g
const NAMES = [
  /(?<!\w)\.?[a-z][\w-]+(?:[./][\w-]+)*(?!\w)/g, // code words and the ends of file names
  /(?<!\w)[A-Za-z][\w-]*(?:[._][\w-]+)+|--\w+/g, // file names and options
  /\b(?:Esc|Enter|Shift|Ctrl|Control|Alt|Home|Backspace|Key[A-Z]|F\d{1,2})\b/g,
  /\b(?!AI\b|ID\b|MB\b)[A-Z][A-Z\d]+(?:-\d+)?\b/g,
]

/** The product, numbers, code words, file names and keys must be found again as they are. */
function keptFaults({ chinese, english }: AppText, value: string) {
  // Takes out places, whose names would look like code words, and separators of thousands:
  // “12,000” and “12 000” both become “12000”.
  const plain = (text: string) =>
    text.replaceAll(/\{\w+(?:, plural.*)?\}/g, ' ').replaceAll(/(?<=\d)[,.\s](?=\d{3})/g, '')
  const found = plain(value)
  // A name is demanded only if the English text holds it as well; otherwise it may be translated.
  const names = NAMES.flatMap(name => plain(chinese).match(name) ?? []).filter(name => english.includes(name))
  const kept = [...(chinese.match(/Quorvex/) ?? []), ...(plain(chinese).match(NUMBERS) ?? []), ...names]
  const lost = new Set(kept.filter(word => !found.includes(word)))
  return lost.size ? [`lacks “${[...lost].join('”, “')}”`] : []
}

function languageFaults(chinese: string, written: string, rules: LanguageRules) {
  // Joiners where the rules allow them are removed first, so any left over is misplaced. If
  // `joiners` is a pattern it needs the g flag, or replaceAll throws.
  const bare = rules.joiners ? written.replaceAll(rules.joiners, '') : written
  const stops = chinese.endsWith('。') && rules.stop !== ''
  // A mark between two digits, as in “1,000”, isn't counted. Comparing with the source's count
  // forgives marks that were taken over from it.
  const latinMarks = (text: string) => text.match(/(?<!\d)[,;?]|[,;?](?!\d)/g)?.length ?? 0
  return [
    /[\u200c\u200d]/.test(bare) && 'has an invisible joiner where none may stand',
    stops && !written.trimEnd().endsWith(rules.stop) && `ends with “${rules.stop}” as the source does`,
    rules.ownMarks === true &&
      latinMarks(written) > latinMarks(chinese) &&
      'has its own marks: “،”, “؛” and “؟”',
    ...(rules.never ?? []).map(([pattern, reason]) => pattern.test(written) && `this language ${reason}`),
  ].filter(fault => fault !== false)
}

const HAN = /\p{Script=Han}/u
const CHINESE_MARKS = /[，。：；？！（）「」、]/
/** Names that Chinese writes in its own characters, and the other languages in Latin letters. */
const LATIN_NAMES = ['qwen', 'zhipu']

/** An untranslated text is in the wrong script, or the same as its source. */
function scriptFaults(
  { chinese }: AppText,
  written: string,
  language: TranslatedLanguage,
  latinWords: readonly string[],
) {
  if (!HAN.test(chinese)) return []
  if (language === 'ja') {
    // Spreading goes by code point, so a rare character outside the basic plane isn't cut in two.
    const foreign = [...written].filter(letter => HAN.test(letter) && !japaneseCharacters().has(letter))
    if (foreign.length) return [`has “${foreign.join('')}”, which Japanese doesn’t write`]
  } else {
    if (HAN.test(written)) return ['holds Chinese characters']
    if (CHINESE_MARKS.test(written)) return ['has Chinese punctuation']
  }
  const { script } = LANGUAGE_RULES[language]
  if (!script) return []
  const kept = new Set([...LATIN_NAMES, ...latinWords.flatMap(words), ...words(chinese)])
  const foreign = words(written)
    .filter(word => !kept.has(word))
    .join('').length
  // The pattern must not have the g flag: test would then remember its position and miss letters.
  const own = [...written].filter(letter => script.test(letter)).length
  // Letters are compared, not words: 8 foreign against 5 own is a fault. The second half catches a
  // third script, where both counts are 0; a value of kept Latin words alone passes.
  return foreign > own || (!own && !words(written).length && /\p{L}/u.test(written))
    ? ['is mostly in foreign letters']
    : []
}

let japanese: Set<string> | undefined

/** The characters of the Japanese standard, which are those of its usual encoding: 94 rows of 94. */
function japaneseCharacters() {
  const places = Array.from({ length: 94 }, (_, place) => 0xa1 + place)
  // Each pair of bytes from 0xa1 to 0xfe is one cell, 8836 in all. Unassigned cells decode to the
  // replacement character, which is no Han character and so never matters to the caller.
  const bytes = places.flatMap(row => places.flatMap(column => [row, column]))
  return (japanese ??= new Set(new TextDecoder('euc-jp').decode(Uint8Array.from(bytes))))
}

/** The words in Latin letters, without regard to capitals. */
export const words = (text: string) => text.toLowerCase().match(/[\p{Script=Latin}\p{M}]+/gu) ?? []
