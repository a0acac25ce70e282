import { createHash } from 'node:crypto'
import {
  existsSync,
  globSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
} from 'node:fs'
import { join, normalize, resolve } from 'node:path'
import { runProgram } from './programs.ts'

/** What the built page is made from: all of these folders, and the texts that stand beside the code everywhere. */
const PAGE_FOLDERS = [
  'renderer/',
  'packages/contracts/',
  'packages/creative-core/',
  'packages/director-document/',
  'resources/locales/',
].map(normalize)
const TEXTS = 'messages.en.json'
const SINGLE_FILES = ['tools/i18n/traditional-chinese.ts', 'vite.config.ts', 'package-lock.json']
const ROOMS = ['apps', 'packages', 'renderer', 'resources/locales', 'tools']
/** A link to the newest build. */
const PAGE = 'dist/page'
const BUILDS = 'dist/pages'
/** Longer than any run of tests or benchmarks. */
const KEEP_MILLISECONDS = 40 * 60_000

/**
 * Joins the texts and builds the page, unless that was done with these very sources. Each build has a folder of its
 * own, so that a test keeps the page that it began with while somebody else builds the next.
 */
export async function buildPage() {
  let folder = resolve(BUILDS, fingerprint())
  if (!existsSync(folder)) {
    const { joinCatalogs } = await import('#tools/i18n/join-catalogs')
    joinCatalogs(process.cwd())
    folder = resolve(BUILDS, fingerprint()) // the joined texts are sources, too
  }
  if (!existsSync(folder)) build(folder)
  utimesSync(folder, new Date(), new Date())
  link(folder)
  process.env.QUOR_BUILT_PAGE = folder
  for (const other of globSync(`${BUILDS}/*`)) {
    const used = statSync(other, { throwIfNoEntry: false })?.mtimeMs ?? 0
    if (Date.now() - used > KEEP_MILLISECONDS) rmSync(other, { recursive: true, force: true })
  }
}

/** The folder of the page that was built for this run, else of the newest. */
export const builtPage = () => process.env.QUOR_BUILT_PAGE ?? resolve(PAGE)

function build(folder: string) {
  console.log('Building the page (once for each change of its sources) …')
  const fresh = `${folder}-${process.pid}`
  runProgram(['vite', 'build', '--outDir', fresh, '--emptyOutDir', '--bypass-lock', '--logLevel', 'error'])
  // another run may have built the same sources meanwhile
  if (existsSync(folder)) rmSync(fresh, { recursive: true })
  else renameSync(fresh, folder)
}

function link(folder: string) {
  const fresh = `${PAGE}-${process.pid}`
  symlinkSync(folder, fresh, 'junction')
  rmSync(PAGE, { recursive: true, force: true })
  renameSync(fresh, PAGE)
}

function fingerprint() {
  const { VITE_WEBSITE_ORIGIN, VITE_OPENCODE_SCHEMA_URL } = process.env
  const hash = createHash('sha256').update(`${VITE_WEBSITE_ORIGIN}\0${VITE_OPENCODE_SCHEMA_URL}\n`)
  for (const file of [...ROOMS.flatMap(sourcesIn), ...SINGLE_FILES].sort()) {
    const { size, mtimeMs } = statSync(file, { throwIfNoEntry: false }) ?? {}
    hash.update(`${file}\0${size}\0${mtimeMs}\n`)
  }
  return hash.digest('hex').slice(0, 16)
}

const sourcesIn = (room: string) =>
  readdirSync(room, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() && !entry.name.endsWith('.test.ts'))
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter(file => file.endsWith(TEXTS) || PAGE_FOLDERS.some(folder => file.startsWith(folder)))
