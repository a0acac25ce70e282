import { existsSync, globSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  faultOfTranslation,
  joinTranslations,
  readJson,
  readShellTexts,
  readTranslations,
  translationFileOf,
} from './catalogs.ts'
import { findTexts, type Findings } from './source-texts.ts'

const commands: Record<string, (root: string) => void> = {
  /** Writes the catalog that both processes read. */
  join: joinTranslations,

  /** Enters every text without English into its folder's file, for a person to translate. */
  extract(root) {
    const missing = Map.groupBy(textsWithoutEnglish(root), ({ file }) => translationFileOf(root, file))
    for (const [file, texts] of missing) {
      const path = join(root, file)
      const present = existsSync(path) ? readJson(path) : {}
      const added = Object.fromEntries(texts.map(({ key }) => [key, '']))
      writeFileSync(path, `${JSON.stringify({ ...added, ...present }, null, 2)}\n`)
      console.log(`${file}: ${Object.keys(added).length} texts to translate`)
    }
  },

  /** Fails on a text that a reader of English would see in Chinese. */
  check(root) {
    joinTranslations(root)
    const problems = [...faultsInSources(root), ...faultsInTranslations(root)]
    for (const { file, line, key } of textsWithoutEnglish(root))
      problems.push(`${file}:${line}: no English for “${key}”`)
    if (!problems.length) return
    console.error(problems.join('\n'))
    console.error(
      `\n${problems.length} texts need work. "node tools/i18n/run.ts extract" lists those without English.`,
    )
    process.exitCode = 1
  },
}

let sources: (Findings & { file: string })[] | undefined

function readSources(root: string) {
  sources ??= globSync('{packages,apps,renderer,tools}/**/*.{ts,vue}', { cwd: root })
    .filter(file => !/\.test\.ts$|node_modules/.test(file))
    .sort()
    .map(file => ({ file, ...findTexts(file, readFileSync(join(root, file), 'utf8')) }))
  return sources
}

function textsWithoutEnglish(root: string) {
  const messages = new Set(readTranslations(root).flatMap(({ key, text }) => (text ? [key] : [])))
  const shellTexts = readShellTexts(root)
  return readSources(root).flatMap(({ file, texts }) =>
    texts
      .filter(({ key, shell }) => !Object.hasOwn(shellTexts, key) && (shell || !messages.has(key)))
      .map(text => ({ file, ...text })),
  )
}

const faultsInSources = (root: string) =>
  readSources(root).flatMap(({ file, faults }) =>
    faults.map(({ line, problem }) => `${file}:${line}: ${problem}`),
  )

function faultsInTranslations(root: string) {
  const known = new Map<string, string>()
  return readTranslations(root).flatMap(translation => {
    const { file, key, text } = translation
    const other = known.get(key)
    known.set(key, text)
    const problem =
      other !== undefined && text && other !== text
        ? `is “${text}” here and “${other}” elsewhere`
        : faultOfTranslation(translation)
    return problem ? [`${file}: “${key}” ${problem}`] : []
  })
}

const command = commands[process.argv[2] ?? '']
if (!command) throw new Error(`Say one of: ${Object.keys(commands).join(', ')}`)
command(process.cwd())
