/*
 * Carries texts to a translator and back: one function prints what a language lacks under short
 * numbers, the other reads lines of number and value and writes them into the catalogs. Both meet
 * in a file of numbers per language under `.build/i18n`, so that file must stay in place between
 * the two. A line that is wrong by itself is left out, while a fault of the batch as a whole stops
 * everything before a catalog is written.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { readAppTexts, type AppText } from './app-texts.ts'
import { fillingFaults } from './filling-faults.ts'
import { readGlossary } from './glossary.ts'
import { readValues, staysEnglish, writeValues, type Values } from './language-files.ts'
import { TRANSLATED_LANGUAGES, type TranslatedLanguage } from './languages.ts'
import { slippedFrom, strangeLengths } from './length-faults.ts'
import { readSources } from './source-files.ts'
import { faultsOfValue, withEdges } from './value-faults.ts'
import { writeWhole } from './write-whole.ts'

const BATCH = 200

/** Prints the next missing texts of a language; with `match`, those that hold a text, with their values. */
export function printBatch(root: string, language: TranslatedLanguage, match?: string) {
  const values = readValues(root, language)
  const glossary = readGlossary(root, language)
  const wanted = textsBySource(root).filter(({ text }) =>
    match === undefined
      ? !values.has(text.key) && !staysEnglish(text, language)
      : [text.key, text.chinese, text.english, values.get(text.key)].some(part => part?.includes(match)),
  )
  const batch = wanted.slice(0, BATCH)
  const numbers = new Numbers(root, language)
  const lines = batch.map(({ file, text }) => {
    const { key, chinese, english } = text
    // Shows each value to fill in once, by name: `{count}` and `{count, plural, …}` both match as
    // `{count` and get their brace back. Where nothing matches, `match` gives null, which makes an
    // empty Set.
    const places = [...new Set(chinese.match(/\{\w+(?=\}|, plural)/g))].map(place => `${place}}`).join(' ')
    const known = match === undefined ? glossary.texts[key] : values.get(key)
    const columns = [numbers.of(key), chinese.trim(), english.trim(), places, ...(known ? [known] : [])]
    // A text must stay on one line, so its line breaks are written as a backslash and an n, which
    // mergeBatch turns back.
    return { file, line: columns.map(column => String(column).replaceAll('\n', '\\n')).join('\t') }
  })
  // Without this, the numbers given just now would be unknown to mergeBatch.
  numbers.keep()
  const said = batch.map(({ text }) => text.chinese).join('\n')
  const terms = Object.entries(glossary.terms).filter(([term]) => said.includes(term))
  console.log(terms.map(([term, word]) => `# ${term}\t${word}`).join('\n'))
  for (const [file, texts] of Map.groupBy(lines, line => line.file)) {
    console.log(`\n## ${file}\n${texts.map(({ line }) => line).join('\n')}`)
  }
  console.log(`\n# ${batch.length} of ${wanted.length} texts`)
}

/** Texts in the order in which a reader of the sources meets them; those of the cloud come last. */
function textsBySource(root: string) {
  const texts = readAppTexts(root)
  const ordered = new Map<string, { file: string; text: AppText }>()
  const add = (file: string, key: string) => {
    const text = texts.get(key)
    // The first place that names a key keeps it, so the order of the three loops below decides;
    // texts without English are left out.
    if (text?.english && !ordered.has(key)) ordered.set(key, { file, text })
  }
  for (const { key, kind } of texts.values()) if (kind === 'id') add('the studio and its sign-in', key)
  for (const { file, texts: found } of readSources(root)) for (const { key } of found) add(file, key)
  for (const key of texts.keys()) add('from elsewhere', key)
  return [...ordered.values()]
}

type Line = { number: string; text: AppText; value: string; faults: string[] }

/** Takes a translated batch into the language's catalogs, if its numbers stand with their texts. */
export function mergeBatch(root: string, language: TranslatedLanguage, file: string) {
  const texts = readAppTexts(root)
  const numbers = new Numbers(root, language)
  const { latin } = readGlossary(root, language)
  const lines: Line[] = []
  const refused: string[] = []
  for (const line of readFileSync(file, 'utf8').split(/\r?\n/)) {
    if (!line.trim() || line.startsWith('#')) continue
    const [, number, written] = /^(\d+)\s+(.*)$/.exec(line) ?? []
    const text = texts.get(numbers.keyOf(Number(number)) ?? '')
    if (number === undefined || !text) {
      refused.push(`${line}\n    isn’t “number, tab, value” with a number of a batch`)
      continue
    }
    const value = withEdges(text, written!.replaceAll('\\n', '\n').normalize('NFC'), language)
    const faults = faultsOfValue(text, value, language, latin)
    // Only the later of two lines with one number is refused for it; the first can still be taken.
    if (lines.some(other => other.number === number)) faults.push('comes twice')
    if (faults.length) refused.push(`${line}\n    ${text.chinese}\n    ${faults.join('; ')}`)
    // Faulty lines go in as well, so that the checks of the whole batch see them in their order.
    lines.push({ number, text, value, faults })
  }
  const good = lines.filter(({ faults }) => !faults.length)
  // By this rule two refusals are let through however short the batch: with 12 readable lines the
  // third stops it, with 200 the twenty-first.
  const problem =
    refused.length > Math.max(2, lines.length / 10)
      ? 'More than a tenth of the lines is wrong. Do the numbers stand with their texts?'
      : batchFault(language, lines, otherLanguages(root, language))
  if (refused.length) console.log(`${refused.join('\n')}\n`)
  if (problem) {
    console.log(`Nothing was taken. ${problem}`)
    process.exitCode = 1
    return
  }
  // Starts from all values of the language, since writeValues writes both files anew and would
  // lose what isn't in the map.
  const values = readValues(root, language)
  for (const { text, value } of good) values.set(text.key, value)
  writeValues(root, language, values, texts)
  for (const { number, text, value } of strangeLengths(good)) {
    console.log(`${number}\t${value}\n    is of a strange length for “${text.chinese}”: look again`)
  }
  console.log(`${good.length} texts taken, ${refused.length} refused.`)
}

function batchFault(language: TranslatedLanguage, lines: readonly Line[], others: Map<string, Values>) {
  const slipped = slippedFrom(lines)
  if (slipped) return `From about number ${slipped.number} on, the values belong to the texts beside theirs.`
  return fillingFaults(language, lines, others).join('\n')
}

const otherLanguages = (root: string, language: TranslatedLanguage) =>
  new Map(
    TRANSLATED_LANGUAGES.filter(other => other !== language).map(other => [other, readValues(root, other)]),
  )

/** Each text keeps its number in a language, whatever changes in the code meanwhile. */
class Numbers {
  private readonly file: string
  /**
   * A key's number is its index plus one, so entries are only ever added at the end; taking one
   * out would shift all numbers after it.
   */
  private readonly keys: string[]

  constructor(root: string, language: string) {
    this.file = join(root, `.build/i18n/${language}.json`)
    this.keys = existsSync(this.file) ? (JSON.parse(readFileSync(this.file, 'utf8')) as string[]) : []
  }

  of(key: string) {
    const known = this.keys.indexOf(key)
    // `push` returns the new length, which is the new key's number: the fourth key stands at index
    // 3, and `keyOf(4)` finds it there.
    return known < 0 ? this.keys.push(key) : known + 1
  }

  keyOf = (number: number) => this.keys[number - 1]

  keep = () => writeWhole(this.file, JSON.stringify(this.keys))
}
