/*
 * Builds the Chromium shell, reads the settings and hands both to `startDesktop`. It runs by
 * itself only as the entry module, so tests can import it and pass their own options.
 */
import { join, resolve } from 'node:path'
import { createChromiumShell, type ChromiumShellOptions } from '#shell/chromium/index'
import { engineSwitches } from './engine-switches.ts'
import { readHostSettings, type HostSettings } from './settings.ts'
import { type DesktopParts, startDesktop } from './start.ts'
import { readAppManifest } from './updates/app-manifest.ts'

/** Starts the app from its sources. Tests put their own parts in place of some of the desktop's. */
export async function runFromSources(
  shellOptions: Partial<ChromiumShellOptions> = {},
  changes: Partial<HostSettings> = {},
  parts?: DesktopParts,
) {
  const root = join(import.meta.dirname, '../../..')
  const manifest = readAppManifest(root)
  const userData = process.env.QUOR_DESKTOP_USER_DATA_DIR
  // `shellOptions` come last and may replace any value here, even `packaged`; the settings below
  // therefore read that back from the shell.
  const shell = await createChromiumShell({
    name: `${manifest.name}-dev`,
    packaged: false,
    resources: join(root, 'resources'),
    userData: userData && resolve(userData),
    userAgent: `quorvex-desktop-dev/${manifest.version}`,
    switches: engineSwitches(process.platform),
    ...shellOptions,
  })
  const settings = readHostSettings(process.env, {
    manifest,
    webRoot: join(root, 'dist/page'),
    packaged: shell.packaged,
  })
  // `changes` override single settings after the environment has been read.
  await startDesktop(shell, { ...settings, ...changes }, parts)
}

if (import.meta.main) await runFromSources()
