import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, globSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'

/** Everything that the built page is made from. */
const SOURCES = [
  '{renderer,packages/contracts,packages/creative-core,packages/director-document,resources/locales}/**/*',
  'vite.config.ts',
  'package-lock.json',
]
const PAGE = 'dist/page'
const STAMP = 'dist/page-sources'

/** Builds the page unless it was built from these very sources. */
export function buildPage() {
  const sources = fingerprint()
  if (existsSync(STAMP) && readFileSync(STAMP, 'utf8') === sources) return
  // built beside its place, so that neither another build nor an open window meets half a page
  const fresh = `${PAGE}-${process.pid}`
  const args = ['build', '--outDir', `../${fresh}`, '--emptyOutDir', '--bypass-lock', '--logLevel', 'error']
  const { status } = spawnSync('vite', args, { stdio: 'inherit' })
  if (status !== 0) process.exit(status ?? 1)
  rmSync(PAGE, { recursive: true, force: true })
  renameSync(fresh, PAGE)
  writeFileSync(STAMP, sources)
}

function fingerprint() {
  const hash = createHash('sha256')
  for (const file of globSync(SOURCES).sort()) {
    const { size, mtimeMs } = statSync(file)
    hash.update(`${file}\0${size}\0${mtimeMs}\n`)
  }
  return hash.digest('hex')
}
