import { copyFile, mkdir } from 'node:fs/promises'
import { join } from 'node:path'

/** Puts the licences of Electron and its browser engine where a user of macOS finds them: in the app's bundle. */
export async function placeShellNotices(resources: string) {
  const folder = join(resources, 'licenses')
  await mkdir(folder, { recursive: true })
  await Promise.all([
    copyFile(join(resources, 'LICENSE.electron.txt'), join(folder, 'Electron.txt')),
    copyFile(join(resources, 'LICENSES.chromium.html'), join(folder, 'Chromium.html')),
  ])
}
