import { spawnSync } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { findChromium, findProgram } from '#shell/chromium/find-chromium'

type SystemTool = { name: string; debianPackage: string; present(): boolean }

/** What the app needs from Linux, beside its own packages. On other systems it runs in Electron. */
const systemTools: SystemTool[] = [
  { name: 'Chromium', debianPackage: 'chromium', present: hasChromium },
  {
    name: 'ffmpeg',
    debianPackage: 'ffmpeg',
    present: () => ['ffmpeg', 'ffprobe'].every(hasProgram),
  },
  {
    name: 'a font with Chinese characters',
    debianPackage: 'fonts-noto-cjk',
    present: () => hasFont('zh-cn'),
  },
  {
    name: 'Noto’s fonts for the other scripts',
    debianPackage: 'fonts-noto-core',
    present: () => ['Noto Sans', 'ar', 'bn', 'hi', 'pa', 'ta', 'te', 'th'].every(hasFont),
  },
  {
    name: 'a font with emoji',
    debianPackage: 'fonts-noto-color-emoji',
    present: () => hasFont('und-zsye'),
  },
  { name: 'zenity (for dialogs)', debianPackage: 'zenity', present: () => hasProgram('zenity') },
  { name: 'gio (for the trash)', debianPackage: 'libglib2.0-bin', present: () => hasProgram('gio') },
  {
    name: 'xdg-open (for links and folders)',
    debianPackage: 'xdg-utils',
    present: () => hasProgram('xdg-open'),
  },
]

const TRIES = 4

/** Finds them, and installs the missing ones where that needs nobody's consent. */
export async function installSystemTools() {
  if (process.platform !== 'linux') return
  const missing = findMissing()
  if (!missing.length) return
  const packages = missing.map(tool => tool.debianPackage)
  const aptGet = findProgram(['apt-get'])
  if (aptGet && process.getuid?.() === 0) {
    console.log(`Installing ${packages.join(', ')} …`)
    // a mirror breaks off, or another program is just installing something
    for (let tries = 0; tries < TRIES && findMissing().length; tries++) {
      await sleep(tries * 10_000)
      install(packages)
    }
  }
  const left = findMissing()
  if (!left.length) return
  const names = left.map(tool => tool.name).join(', ')
  const hint = aptGet ? ` (sudo apt-get install ${left.map(tool => tool.debianPackage).join(' ')})` : ''
  console.error(`Quorvex needs ${names}: please install what is missing${hint} and start again.`)
  process.exit(1)
}

function findMissing() {
  fonts = undefined
  return systemTools.filter(tool => !tool.present())
}

/** What came of it is seen by what is there: any other broken package makes these programs fail, too. */
function install(packages: string[]) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const run = (program: string, ...args: string[]) =>
    spawnSync(program, args, { stdio: ['ignore', 'inherit', 'inherit'], env })
  run('dpkg', '--configure', '-a') // what an interrupted installation left half done keeps out all others
  run('apt-get', '-qq', 'update') // old lists may still do
  run('apt-get', '-qq', 'install', '--yes', '--no-install-recommends', ...packages)
}

function hasChromium() {
  try {
    return Boolean(findChromium())
  } catch {
    const chosen = process.env.QUOR_CHROMIUM_PATH
    if (!chosen) return false
    // a wrong setting is not mended by installing another one
    throw new Error(`QUOR_CHROMIUM_PATH names no program: ${chosen}`)
  }
}

const hasProgram = (program: string) => Boolean(findProgram([program]))

let fonts: Set<string> | undefined

/** By its name or by a language it can write. All are listed at once: each question takes as long as the list. */
function hasFont(trait: string) {
  const list = () => spawnSync('fc-list', ['--format', '%{family}|%{lang}|'], { encoding: 'utf8' })
  fonts ??= new Set(list().stdout?.split('|'))
  return fonts.has(trait)
}
