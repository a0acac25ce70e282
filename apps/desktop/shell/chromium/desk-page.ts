import type { CDPSession } from 'puppeteer-core'
import type { ChromiumBrowser } from './browser.ts'

/** A page that no window shows, for what the browser knows of the desktop. */
export type DeskPage = {
  run<Args extends unknown[], Result>(
    task: (...args: Args) => Result,
    ...args: Args
  ): Promise<Awaited<Result>>
  clearCache(): Promise<void>
}

/** An origin that no server has, so that its permissions are nobody else's. */
const ORIGIN = 'https://desktop.invalid'

export async function openDeskPage({ puppeteer, root }: ChromiumBrowser): Promise<DeskPage> {
  await root.send('Target.createTarget', { url: 'about:blank#desk', hidden: true })
  const target = await puppeteer.waitForTarget(candidate => candidate.url() === 'about:blank#desk')
  const session = await target.createCDPSession()
  await Promise.all([
    root.send('Browser.grantPermissions', {
      origin: ORIGIN,
      permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
    }),
    // the clipboard answers only pages that have the focus
    session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    showBlankPage(session),
  ])

  return {
    async run(task, ...args) {
      const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
        expression: `(${task})(...${JSON.stringify(args)})`,
        awaitPromise: true,
        returnByValue: true,
        userGesture: true,
      })
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      return result.value
    },
    clearCache: () => session.send('Network.clearBrowserCache'),
  }
}

async function showBlankPage(session: CDPSession) {
  session.once('Fetch.requestPaused', ({ requestId }) => {
    void session.send('Fetch.fulfillRequest', { requestId, responseCode: 200, body: '' })
  })
  await session.send('Fetch.enable')
  await session.send('Page.navigate', { url: `${ORIGIN}/` })
  await session.send('Fetch.disable')
}
