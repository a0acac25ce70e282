import { existsSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { offerDownload } from '#shell/offer-download'
import type { Download } from '#shell/shell'
import type { ChromiumBrowser } from './browser.ts'

/** Takes what pages download into a folder of the app's, since the browser would neither ask for a place nor tell it. */
export async function catchDownloads(
  { root }: ChromiumBrowser,
  folder: string,
  offer: (download: Download) => Promise<unknown>,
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
    await offerDownload(file, name, offer)
  })
  await root.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: folder,
    eventsEnabled: true,
  })
}
