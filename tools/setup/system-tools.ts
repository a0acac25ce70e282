import { spawnSync } from 'node:child_process'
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

/** Finds them, and installs the missing ones where that needs nobody's consent. */
export function installSystemTools() {
  if (process.platform !== 'linux') return
  const missing = systemTools.filter(tool => !tool.present())
  if (!missing.length) return
  const packages = missing.map(tool => tool.debianPackage)
  if (!findProgram(['apt-get']) || process.getuid?.() !== 0) {
    const names = missing.map(tool => tool.name).join(', ')
    const hint = findProgram(['apt-get']) ? ` (sudo apt-get install ${packages.join(' ')})` : ''
    console.error(`Quorvex needs ${names}: please install what is missing${hint} and start again.`)
    process.exit(1)
  }
  console.log(`Installing ${packages.join(', ')} …`)
  aptGet('update')
  aptGet('install', '--yes', '--no-install-recommends', ...packages)
}

function aptGet(...args: string[]) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const { status } = spawnSync('apt-get', ['-qq', ...args], { stdio: 'inherit', env })
  if (status !== 0) process.exit(status ?? 1)
}

function hasChromium() {
  try {
    return Boolean(findChromium())
  } catch (error) {
    if (!process.env.QUOR_CHROMIUM_PATH) return false
    throw error // a wrong setting is not mended by installing another one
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
