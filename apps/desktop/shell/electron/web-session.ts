/*
 * Sets up the session that the app's windows share. Permission requests and checks both go to
 * `mayHave` with the options of the asking window, a cookie is added to requests for the window's
 * server, and downloads land in a private folder before they are offered.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type * as Electron from 'electron'
import type { Download, WindowOptions } from '#shell/shell'
import { offerDownload } from '#shell/offer-download'
import { mayHave, pageUserAgent } from './page-rules.ts'

type OptionsOf = (contents: Electron.WebContents | null) => WindowOptions | undefined

/** Guards what the app's windows share: permissions and downloads. */
export function guardSession(session: Electron.Session, userAgent: string, optionsOf: OptionsOf) {
  session.setUserAgent(pageUserAgent(session.getUserAgent(), userAgent))
  session.setPermissionRequestHandler((contents, permission, answer, { isMainFrame, requestingUrl }) => {
    const request = { permission, mainFrame: isMainFrame, requestingUrl, pageUrl: contents.getURL() }
    answer(mayHave(request, optionsOf(contents)))
  })
  // Answers synchronous checks, where contents and `requestingUrl` may be absent. The origin can
  // replace the address because `mayHave` compares origins anyway.
  session.setPermissionCheckHandler(
    (contents, permission, requestingOrigin, { isMainFrame, requestingUrl }) =>
      mayHave(
        {
          permission,
          mainFrame: isMainFrame,
          requestingUrl: requestingUrl ?? requestingOrigin,
          pageUrl: contents?.getURL() ?? '',
        },
        optionsOf(contents),
      ),
  )
}

/** Admits the app's pages to their server, and to no other port of this device. */
export function sendCookie(session: Electron.Session, { origin, cookie }: WindowOptions) {
  if (!cookie) return
  // Spread first, so that this cookie replaces a `Cookie` header already there. Electron keeps one
  // listener for this event per session, so a later call takes the place of an earlier one.
  session.webRequest.onBeforeSendHeaders({ urls: [`${origin}/*`] }, ({ requestHeaders }, proceed) => {
    proceed({ requestHeaders: { ...requestHeaders, Cookie: `${cookie.name}=${cookie.value}` } })
  })
}

/** Takes what pages download into a folder of the app's, until the user has chosen its place. */
export function catchDownloads(
  session: Electron.Session,
  folder: string,
  offer: (download: Download) => Promise<unknown>,
) {
  // Clears what an earlier run left behind.
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  session.on('will-download', (_event, item) => {
    // A random name keeps two downloads of the same name apart, and a set path spares the user
    // Electron's own save dialog.
    const file = join(folder, randomUUID())
    item.setSavePath(file)
    item.once('done', (_done, state) => {
      const name = item.getFilename()
      // A cancelled or interrupted download is offered by name alone, without a file.
      void (state === 'completed' ? offerDownload(file, name, offer) : offer({ name }))
    })
  })
}
