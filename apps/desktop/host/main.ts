import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { createChromiumShell, type ChromiumShellOptions } from '#shell/chromium/index'
import { readHostSettings, type HostSettings } from './settings.ts'
import { startDesktop } from './start.ts'

/** Starts the app from its sources. Tests put their own parts in place of some of the desktop's. */
export async function runFromSources(
  shellOptions: Partial<ChromiumShellOptions> = {},
  changes: Partial<HostSettings> = {},
  requestFetch?: typeof fetch,
) {
  const root = join(import.meta.dirname, '../../..')
  const { name, version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
  const userData = process.env.QUOR_DESKTOP_USER_DATA_DIR
  const shell = await createChromiumShell({
    name: `${name}-dev`,
    packaged: false,
    resources: join(root, 'resources'),
    userData: userData && resolve(userData),
    userAgent: `quorvex-desktop-dev/${version}`,
    ...shellOptions,
  })
  const settings = readHostSettings(process.env, {
    version,
    webRoot: join(root, 'dist/page'),
    packaged: shell.packaged,
  })
  await startDesktop(shell, { ...settings, ...changes }, requestFetch)
}

if (import.meta.main) await runFromSources()
