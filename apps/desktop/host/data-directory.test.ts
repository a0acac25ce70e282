/*
 * Tries the choice of the data directory, its tidying and the clearing of the browser profile on
 * real files, under a temporary root made for each test and deleted after it.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { organizeDataDirectory, resolveDataDirectory } from './data-directory.ts'
import { clearAutofillStores, clearRetiredPlatformLogins } from './leftovers.ts'

let root: string
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'quorvex-data-'))
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

/** Files by their path; one that ends in "/" is an empty folder. */
function put(...files: string[]) {
  for (const file of files) {
    const path = join(root, file)
    mkdirSync(file.endsWith('/') ? path : dirname(path), { recursive: true })
    // A file holds its own path as given, so after a move its content still tells where it came
    // from.
    if (!file.endsWith('/')) writeFileSync(path, file)
  }
}

// `rmdirSync` removes only an empty folder, which decides rows three and four: the empty new
// folder makes way for the move, while the one holding "other" stays and the old directory remains
// in use.
test.each<[what: string, files: string[], directory: string, migrated: boolean]>([
  ['a first start', [], 'home/.quorvex', false],
  ['data of an older version', ['old/note'], 'home/.quorvex', true],
  ['an empty new folder beside it', ['old/note', 'home/.quorvex/'], 'home/.quorvex', true],
  ['a folder of something else', ['old/note', 'home/.quorvex/other'], 'old', false],
  ['data in both places', ['old/note', 'home/.quorvex/desktop.sqlite'], 'home/.quorvex', false],
])('%s leads to the right data directory', (_, files, directory, migrated) => {
  // The home folder has to exist first, since a rename into it doesn't create parents.
  put('home/', ...files)
  const log: string[] = []
  const options = { home: join(root, 'home'), legacy: join(root, 'old'), packaged: true }
  expect(resolveDataDirectory({ ...options, log: line => log.push(line) })).toEqual({
    directory: join(root, directory),
    migrated,
  })
  if (migrated) expect(readFileSync(join(root, directory, 'note'), 'utf8')).toBe('old/note')
  // A move and a fallback to the old folder log one line; a first start and an existing database
  // log nothing.
  expect(log).toHaveLength(migrated || directory === 'old' ? 1 : 0)
})

test('an older layout is put in order, but nothing is replaced', () => {
  const catalog = `catalog-${'0a'.repeat(32)}.json`
  // `tools` exists in both places, so the old one must stay; the others have free targets and
  // move. The catalog's name needs 64 hex digits, here "0a" 32 times.
  put('tools/a', 'cache/tools/b', 'previews/c', 'projects/_previews/playback/d', catalog, 'tmp/left/over')
  const { cache, tmp } = organizeDataDirectory(root, () => {})
  expect(readdirSync(cache).sort()).toEqual([catalog, 'playback', 'previews', 'tools'])
  expect(readdirSync(join(cache, 'tools'))).toEqual(['b'])
  expect(existsSync(join(root, 'tools/a'))).toBe(true)
  expect(readdirSync(tmp)).toEqual([])
})

test('forms, passwords and retired sign-ins are cleared from the profile, everything else stays', () => {
  const retired = `quor-dola-${'0a'.repeat(32)}`
  const kept = ['Default/Cookies', 'quor-desktop/Cookies']
  const cleared = ['Default/Web Data', 'quor-desktop/Login Data', `${retired}/x`]
  put(...[...kept, ...cleared].map(name => `Partitions/${name}`))
  const log: string[] = []
  clearAutofillStores(root, line => log.push(line))
  clearRetiredPlatformLogins(root, line => log.push(line))
  const left = readdirSync(join(root, 'Partitions'), { recursive: true })
  // The recursive listing names folders too, so both profile folders are expected beside their
  // cookies.
  expect(left.sort()).toEqual(['Default', ...kept, 'quor-desktop'].sort())
  expect(log).toHaveLength(2)
})
