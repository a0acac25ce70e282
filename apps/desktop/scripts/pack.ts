import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { basename, join } from 'node:path'
import {
  type AfterPackContext,
  Arch,
  build,
  type Configuration,
  Platform,
  type WinPackager,
} from 'electron-builder'
import { CANVAS_PLUGIN_SCHEME } from '#host/agent-apps/pairing'
import { readAppManifest, updateFeedOf } from '#host/updates/app-manifest'
import { type BuildSettings, readBuildSettings } from './build-settings.ts'
import { makeElectronStandIn } from './electron-stand-in.ts'
import { buildMcpProgram } from './mcp-program.ts'
import type { Target } from './node-programs.ts'
import { describeRelease } from './release-feed.ts'
import { placeShellNotices } from './shell-notices.ts'
import { iconFiles, stageApp } from './stage.ts'
import { stampWindowsProgram } from './windows-resources.ts'

/** Linux runs the app from its sources. */
export type PackedTarget = Exclude<Target, 'linux-x64'>

export type PackOptions = {
  targets: PackedTarget[]
  /** The built page. */
  page: string
  /** Packs files that only look like Electron, into a folder and no installer. */
  standIn?: boolean
}

/** Makes the installers and the files by which installed apps find them. Answers their folder. */
export async function packApp(root: string, { targets, page, standIn = false }: PackOptions) {
  const sources = readAppManifest(root)
  const settings = readBuildSettings(process.env, sources.webOrigin)
  if (!standIn) await Promise.all(targets.map(target => assertMediaTools(root, target)))

  const { desktopBuild, webOrigin, maker: author } = settings
  const { productName, macCredentialProtection } = sources
  const manifest = { productName, macCredentialProtection, desktopBuild, webOrigin, author }
  stageApp(root, { folder: join(root, '.build/app'), page, manifest })
  const output = join(root, '.build/release')
  for (const target of targets) {
    const artifacts = await buildInstallers(root, target, output, settings, standIn)
    await describeRelease(artifacts, { version: sources.version, build: desktopBuild })
  }
  return output
}

async function buildInstallers(
  root: string,
  target: PackedTarget,
  output: string,
  settings: BuildSettings,
  standIn: boolean,
) {
  const mcpProgram = await buildMcpProgram(root, target)
  const [platform, arch] =
    target === 'darwin-arm64' ? [Platform.MAC, Arch.arm64] : [Platform.WINDOWS, Arch.x64]
  return build({
    projectDir: root,
    targets: platform.createTarget(standIn ? 'dir' : undefined, arch),
    publish: 'never',
    config: {
      ...packagerSettings(settings),
      directories: {
        app: join(root, '.build/app'),
        output,
        buildResources: join(root, 'apps/desktop/assets'),
      },
      extraResources: [
        { from: mcpProgram, to: `mcp-bridge/${basename(mcpProgram)}` },
        ...iconFiles.map(icon => ({ from: join(root, 'apps/desktop/assets', icon), to: icon })),
      ],
      afterPack: context => finishFolder(root, context, settings),
      ...(standIn ? { electronDist: makeElectronStandIn(root, target) } : { electronFuses: fusesOf(target) }),
    },
  })
}

/** The packaged program is the app, and nothing else that Node could be told to be. */
const fusesOf = (target: PackedTarget): Configuration['electronFuses'] => ({
  runAsNode: false,
  enableNodeOptionsEnvironmentVariable: false,
  enableNodeCliInspectArguments: false,
  // Apple silicon starts no program whose signature is broken, as these changes do; a certificate's replaces this one
  resetAdHocDarwinSignature: target === 'darwin-arm64',
})

function packagerSettings({ copyright }: BuildSettings): Configuration {
  return {
    appId: 'com.quorvex.desktop',
    copyright,
    electronVersion: createRequire(import.meta.url)('electron/package.json').version,
    npmRebuild: false,
    // the feed's address is written below, and its files by us
    publish: null,
    files: [
      '**/*',
      '!package-lock.json',
      '!resources/icon.*', // they lie beside the archive
      '!node_modules/**/*.{map,ts,mts,cts}', // for the packages' own developers; some have their licence in a .md
    ],
    // what the local server sends out would first be copied from the archive into a file
    asarUnpack: ['dist/page/**'],
    protocols: [{ name: 'Quorvex', schemes: [CANVAS_PLUGIN_SCHEME] }],
    // the updates look for these endings
    mac: {
      target: ['dmg', 'zip'],
      category: 'public.app-category.graphics-design',
      artifactName: 'Quorvex-${version}-${arch}.${ext}',
    },
    win: { target: ['nsis'], artifactName: 'Quorvex-${version}-Windows-${arch}.${ext}' },
  }
}

/** Runs when the app's folder is complete, before it is signed and archived. */
async function finishFolder(
  root: string,
  { appOutDir, electronPlatformName, packager }: AfterPackContext,
  { maker, copyright, webOrigin }: BuildSettings,
) {
  const { productFilename: fileName, version } = packager.appInfo
  const onMac = electronPlatformName === 'darwin'
  const resources = join(appOutDir, onMac ? `${fileName}.app/Contents/Resources` : 'resources')
  await mkdir(resources, { recursive: true })
  await writeFile(join(resources, 'app-update.yml'), `provider: generic\nurl: ${updateFeedOf(webOrigin)}\n`)
  if (onMac) await placeShellNotices(resources)
  if (electronPlatformName === 'win32') {
    const icon = join(root, 'apps/desktop/assets/icon.ico')
    const details = { fileName, version, maker, copyright, icon }
    beforeSigning(packager as WinPackager, join(appOutDir, `${fileName}.exe`), () =>
      stampWindowsProgram(appOutDir, details),
    )
  }
}

/** The packager writes details of its own into the program and signs it at once, so ours have to come in between. */
function beforeSigning(packager: WinPackager, program: string, finish: () => Promise<void>) {
  const sign = packager.signIf.bind(packager)
  packager.signIf = async file => {
    if (file === program) await finish()
    return sign(file)
  }
}

/** A package installs ffmpeg from this list: without it there are no previews and no media work. */
async function assertMediaTools(root: string, target: Target) {
  const file = join(root, 'apps/desktop/adapters/media/media-tools.json')
  if (JSON.parse(await readFile(file, 'utf8')).platforms[target]?.length) return
  throw new Error(`${file} names no ffmpeg for ${target}: tools/media-tools enters it.`)
}
