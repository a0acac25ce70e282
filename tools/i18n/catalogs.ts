import { existsSync, globSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { formatMessagePattern, type LocaleCatalog } from '#contracts/i18n/message'
import { canonicalCustomerKey, isDottedKey } from '#contracts/i18n/wording'
import { writeWhole } from './write-whole.ts'

const NAME = 'messages.en.json'
const ROOMS = '{packages,apps,renderer,tools}'

export type Translation = { file: string; key: string; text: string }

export function readTranslations(root: string): Translation[] {
  return globSync(`${ROOMS}/**/${NAME}`, { cwd: root })
    .sort()
    .flatMap(file =>
      Object.entries(readJson(join(root, file))).map(([key, text]) => ({
        file,
        key: canonicalCustomerKey(key), // as every look-up finds it
        text: String(text),
      })),
    )
}

/** The studio's own screens keep their English in a table of its own. */
export const readShellTexts = (root: string) => readJson(join(root, 'renderer/i18n/shell-texts.en.json'))

/** The English of the whole app in one catalog, for the main process and the page. */
export function joinTranslations(root: string) {
  const labels = Object.entries(readShellTexts(root)).filter(([key]) => !isDottedKey(key))
  const messages = readTranslations(root).flatMap(({ key, text }) => (text ? [[key, text]] : []))
  const content = JSON.stringify(Object.fromEntries([...labels, ...messages]), null, 1)
  writeWhole(join(root, 'resources/locales/en.json'), content)
}

/** The translation file that a source file's texts belong to: the nearest one up the folders, or one beside it. */
export function translationFileOf(root: string, file: string) {
  for (let folder = dirname(file); folder !== '.'; folder = dirname(folder)) {
    if (existsSync(join(root, folder, NAME))) return join(folder, NAME)
  }
  return join(dirname(file), NAME)
}

/** What is wrong with a translation: a pattern that doesn't parse, or that takes other values than its key. */
export function faultOfTranslation({ key, text }: Translation) {
  const places = [...key.matchAll(/\{(\w+)\}/g)].map(([, name]) => name!)
  if (!places.length) return undefined
  const lost = places.filter(name => !new RegExp(`\\{${name}\\b`).test(text))
  if (lost.length) return `lacks {${lost.join('}, {')}}`
  try {
    formatMessagePattern(text, Object.fromEntries(places.map(name => [name, 1])), 'en')
    return undefined
  } catch (error) {
    return String(error)
  }
}

export const readJson = (file: string): LocaleCatalog => JSON.parse(readFileSync(file, 'utf8'))
