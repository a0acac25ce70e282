import { existsSync } from 'node:fs'
import { copyFile, mkdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Download } from '#shell/shell'
import type { ChromiumBrowser } from './browser.ts'

/** Takes what pages download into a folder of the app's, since the browser would neither ask for a place nor tell it. */
export async function catchDownloads(
  { root }: ChromiumBrowser,
  folder: string,
  offer: (download: Download) => unknown,
) {
  await rm(folder, { recursive: true, force: true })
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const names = new Map<string, string>()

  root.on('Browser.downloadWillBegin', ({ guid, suggestedFilename }) => names.set(guid, suggestedFilename))
  root.on('Browser.downloadProgress', async ({ guid, state }) => {
    const name = names.get(guid)
    if (state === 'inProgress' || name === undefined) return
    names.delete(guid)
    const file = join(folder, guid)
    if (state === 'canceled') return void offer({ name })
    if (!existsSync(file)) return // whoever else drives the browser has given it another place
    try {
      // another volume takes a copy
      await offer({ name, saveTo: target => rename(file, target).catch(() => copyFile(file, target)) })
    } finally {
      await rm(file, { force: true })
    }
  })
  await root.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: folder,
    eventsEnabled: true,
  })
}
