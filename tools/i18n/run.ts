/*
 * Takes the first word of the command line as a command and runs it with the current directory as
 * root and the other words as arguments. The commands hand nothing to each other: what one needs
 * it reads from the files under the root. `check` and `extract` rest on the same search for texts
 * without English, so what the first complains of the second enters for translation.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readAppTexts } from './app-texts.ts'
import { mergeBatch, printBatch } from './batches.ts'
import {
  faultOfTranslation,
  readJson,
  readShellTexts,
  readTranslations,
  translationFileOf,
} from './catalogs.ts'
import { joinCatalogs } from './join-catalogs.ts'
import { readValues } from './language-files.ts'
import { TRANSLATED_LANGUAGES, type TranslatedLanguage } from './languages.ts'
import { readSources } from './source-files.ts'
import { checkTranslations } from './translation-check.ts'

const commands: Record<string, (root: string, ...args: string[]) => void> = {
  /** Writes the catalogs that are made of others. */
  join: joinCatalogs,

  /** Enters every text without English into its folder's file, for a person to translate. */
  extract(root) {
    const missing = Map.groupBy(textsWithoutEnglish(root), ({ file }) => translationFileOf(root, file))
    for (const [file, texts] of missing) {
      const path = join(root, file)
      // A file that does not exist yet counts as empty and is created below.
      const present = existsSync(path) ? readJson(path) : {}
      const added = Object.fromEntries(texts.map(({ key }) => [key, '']))
      // What the file holds already is spread last and wins: added {A: '', B: ''} over present {A:
      // 'Save'} gives {A: 'Save', B: ''}, so a second run wipes out no translation.
      writeFileSync(path, `${JSON.stringify({ ...added, ...present }, null, 2)}\n`)
      console.log(`${file}: ${Object.keys(added).length} texts to translate`)
    }
  },

  /** Fails on a text that a reader of English would see in Chinese, and on a broken translation. */
  check(root) {
    // The joined catalogs are written first, so that whatever of them is read below is in its new
    // state. This command therefore changes files too.
    joinCatalogs(root)
    const languages = checkTranslations(root)
    const problems = [...faultsInSources(root), ...faultsInTranslations(root)]
    // A text used in three places gives three lines here, while `extract` counts it once for its
    // file.
    for (const { file, line, key } of textsWithoutEnglish(root))
      problems.push(`${file}:${line}: no English for “${key}”`)
    problems.push(...languages.flatMap(language => language.problems))
    // Printed before the early return, so that the counts show even when nothing is wrong. Strange
    // lengths appear only there and fail nothing.
    printStates(languages)
    if (!problems.length) return
    console.error(problems.join('\n'))
    console.error(
      `\n${problems.length} texts need work. "node tools/i18n/run.ts extract" lists those without English.`,
    )
    // Only the code is set, and node ends by itself, so output still on its way is not cut off.
    process.exitCode = 1
  },

  /** Prints what each language lacks; of a single one also what looks wrong. */
  status(root, only) {
    const languages = checkTranslations(root).filter(({ language }) => !only || language === only)
    printStates(languages)
    if (only) console.log(languages.flatMap(({ problems, strange }) => [...problems, ...strange]).join('\n'))
  },

  /** Prints the next texts to translate into a language, or with --match those that hold a text. */
  batch: (root, language, option, match) =>
    printBatch(root, known(language), option === '--match' ? match : undefined),

  /** Takes a file of translations: number, tab and text in each line. */
  merge: (root, language, file = '/dev/stdin') => mergeBatch(root, known(language), file),

  /** Prints a hundred random translations for a second reader. */
  sample(root, language) {
    const values = [...readValues(root, known(language))]
    const texts = readAppTexts(root)
    // `splice` takes each drawn pair out of the array, so none comes twice, and forty values give
    // forty lines.
    for (let count = Math.min(values.length, 100); count > 0; count--) {
      const [[key, value]] = values.splice(Math.floor(Math.random() * values.length), 1) as [[string, string]]
      // A value whose key the app no longer has is still printed, with the key as its Chinese and
      // no English.
      const { chinese = key, english = '' } = texts.get(key) ?? {}
      console.log([chinese, english, value].map(text => text.replaceAll('\n', '\\n')).join('\t'))
    }
  },
}

function known(language = ''): TranslatedLanguage {
  const found = TRANSLATED_LANGUAGES.find(code => code === language)
  if (!found) throw new Error(`Say one of: ${TRANSLATED_LANGUAGES.join(', ')}`)
  return found
}

function printStates(languages: ReturnType<typeof checkTranslations>) {
  for (const { language, missing, gone, strange, problems } of languages) {
    const counts = { missing, gone, 'strangely long or short': strange.length, wrong: problems.length }
    // Counts of zero are dropped: 3 missing and 1 strange give “ru: 3 missing, 1 strangely long or
    // short”, and a language without any gives no line.
    const said = Object.entries(counts).flatMap(([what, count]) => (count ? [`${count} ${what}`] : []))
    if (said.length) console.log(`${language}: ${said.join(', ')}`)
  }
}

function textsWithoutEnglish(root: string) {
  // Keys with an empty text are left out, so what `extract` has entered stays missing until
  // someone fills it in.
  const messages = new Set(readTranslations(root).flatMap(({ key, text }) => (text ? [key] : [])))
  const shellTexts = readShellTexts(root)
  return readSources(root).flatMap(({ file, texts }) =>
    texts
      .filter(({ key, shell }) => !Object.hasOwn(shellTexts, key) && (shell || !messages.has(key)))
      .map(text => ({ file, ...text })),
  )
}

/**
 * `readSources` keeps its findings by file stamp, so this second reading within `check` does not
 * parse the files again.
 */
const faultsInSources = (root: string) =>
  readSources(root).flatMap(({ file, faults }) =>
    faults.map(({ line, problem }) => `${file}:${line}: ${problem}`),
  )

function faultsInTranslations(root: string) {
  const seen = new Map<string, string>()
  return readTranslations(root).flatMap(translation => {
    const { file, key, text } = translation
    const other = seen.get(key)
    // The earlier text is fetched before this line replaces it. With “Save” in one file and
    // “Store” in a later one, the later entry is reported, and for this only, as a conflict goes
    // before its other faults.
    seen.set(key, text)
    const problem =
      other !== undefined && text && other !== text
        ? `is “${text}” here and “${other}” elsewhere`
        : faultOfTranslation(translation)
    return problem ? [`${file}: “${key}” ${problem}`] : []
  })
}

/**
 * The first two entries are the paths of node and of this script.
 */
const [, , name = '', ...args] = process.argv
const command = commands[name]
if (!command) throw new Error(`Say one of: ${Object.keys(commands).join(', ')}`)
command(process.cwd(), ...args)
