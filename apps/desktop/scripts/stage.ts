import {
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import type { AppManifest } from '#host/updates/app-manifest'
import { translateModules } from './modules.ts'
import { run } from './node-programs.ts'

export type StageOptions = {
  /** The folder to write the app into; what it holds is deleted. */
  folder: string
  /** The built page. */
  page: string
  manifest?: Partial<AppManifest> & { author?: string }
  /** False leaves out the packages: a folder inside the repository finds them above it. */
  packages?: boolean
}

/** The same module for every system: Electron loads the first, Linux starts the second. */
const ENTRIES = ['apps/desktop/host/electron-main.ts', 'apps/desktop/host/main.ts']
/** Electron brings it along. */
const BUILT_IN = 'electron'
/** They lie among the app's resources, where the system and the host find them. */
export const iconFiles = ['icon.png', 'icon.icns', 'icon.ico']

/** Writes the app as plain JavaScript that needs nothing outside its folder, laid out as its sources are. */
export function stageApp(root: string, { folder, page, manifest, packages = true }: StageOptions) {
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })
  const imported = translateModules(root, ENTRIES, folder)
  cpSync(realpathSync(page), join(folder, 'dist/page'), { recursive: true })
  cpSync(join(root, 'resources'), join(folder, 'resources'), { recursive: true })
  for (const icon of iconFiles)
    copyFileSync(join(root, 'apps/desktop/assets', icon), join(folder, 'resources', icon))

  const sources = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
  const { name, version, description, type, overrides } = sources
  const staged = {
    ...{ name, version, description, type, overrides },
    main: ENTRIES[0]!.replace(/\.ts$/, '.js'),
    imports: mapValues(
      pick(sources.imports, (_name, path) => existsSync(join(folder, path.split('*')[0]!))),
      path => path.replace(/\.ts$/, '.js'),
    ),
    dependencies: pick(sources.dependencies, name => imported.has(name) && name !== BUILT_IN),
    ...manifest,
  }
  writeFileSync(join(folder, 'package.json'), JSON.stringify(staged, null, 2))
  if (packages) installPackages(root, folder)
  run(process.execPath, [join(folder, 'apps/desktop/host/electron-preloads.js')])
}

/** The versions are those of the repository's lock file. */
function installPackages(root: string, folder: string) {
  copyFileSync(join(root, 'package-lock.json'), join(folder, 'package-lock.json'))
  const options = ['--omit=dev', '--omit=optional', '--ignore-scripts', '--prefer-offline']
  run('npm', ['install', ...options, '--no-audit', '--no-fund', '--loglevel=error'], folder)
}

function mapValues(record: Record<string, string>, change: (value: string) => string) {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]))
}

function pick(record: Record<string, string>, wanted: (key: string, value: string) => boolean) {
  return Object.fromEntries(Object.entries(record).filter(([key, value]) => wanted(key, value)))
}
