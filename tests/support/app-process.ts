// The app as tests start it: the real one, with the test in place of the user's dialogs and other programs.
import { join } from 'node:path'
import type { CDPSession, Page } from 'puppeteer-core'
import { runFromSources } from '#host/main'
import { createDesktopFetch } from '#host/network'
import { readAppManifest } from '#host/updates/app-manifest'
import type { MenuItem, Shell } from '#shell/shell'
import type { DesktopAnswers, FromApp, FromTest, StartOptions } from './app.ts'
import { createPackageUpdater } from './package-updater.ts'
import { throughVendors } from './through-vendors.ts'

const tell = (message: FromApp) => process.send?.(message)
const questions: Array<PromiseWithResolvers<never>> = []

/** The test answers in the desktop's place. */
const askTest =
  (name: keyof DesktopAnswers) =>
  (...given: unknown[]) => {
    const question = Promise.withResolvers<never>()
    const withoutWindows = JSON.stringify(given, (key, value) => (key === 'parent' ? undefined : value))
    tell({ question: questions.push(question) - 1, name, args: JSON.parse(withoutWindows) })
    return question.promise
  }

/** Lends the test a session of its own with the browser, over the app's connection. */
async function lend(page: Page) {
  const connection = (await page.createCDPSession()).connection()!
  const { sessionId } = await connection.send('Target.attachToBrowserTarget')
  const root = connection.session(sessionId)!
  forwardEvents(root)
  return root
}

function forwardEvents(session: CDPSession, sessionId?: string) {
  const anyEvent = session as unknown as { on(type: '*', listener: (...event: unknown[]) => void): void }
  anyEvent.on('*', (method, params) => {
    if (typeof method === 'string' && /^[A-Z]\w+\.\w+$/.test(method)) {
      tell({ protocol: { method, params, sessionId } })
    }
  })
  session.on('sessionattached', child => forwardEvents(child, child.id()))
}

/** The app as a build that is installed on another system, whose tray the test sees and uses. */
function standInFor({ platform, executable }: NonNullable<StartOptions['installed']>): Partial<Shell> {
  return {
    platform,
    ...(executable && { executable }),
    createTray: ({ onOpen }) => ({
      setMenu(items) {
        tray = [{ label: '', run: onOpen }, ...items]
        tell({ tray: items.map(item => item.label) })
      },
      remove() {},
    }),
  }
}
let tray: MenuItem[] = []

let lent: Promise<CDPSession> | undefined
process.on('message', async (message: FromTest) => {
  if ('question' in message) return questions[message.question]?.resolve(message.answer as never)
  if ('tray' in message) return tray.find(item => item.label === message.tray)?.run?.(null)
  const { id, method, params, sessionId } = message.protocol
  const reply = await Promise.try(async () => {
    const root = await lent
    const session = sessionId ? root?.connection()?.session(sessionId) : root
    return session?.send(method as 'Page.enable', params as undefined)
  }).then(
    result => ({ result }),
    (error: Error) => ({ error: { message: error.message } }),
  )
  tell({ protocol: { id, sessionId, ...reply } })
})

process.on('disconnect', () => process.exit()) // the test is gone, and the browser goes with its pipe

// the model library's sign-ins send through the global fetch
const vendors = process.argv[3]
if (vendors) globalThis.fetch = throughVendors(vendors, fetch)

const { settings, installed } = JSON.parse(process.argv[2] ?? '{}') as StartOptions
const userData = process.env.QUOR_DESKTOP_USER_DATA_DIR!
const { version } = readAppManifest(join(import.meta.dirname, '../..'))

await runFromSources(
  {
    packaged: Boolean(installed),
    standIns: {
      showError: askTest('showError'),
      ask: askTest('ask'),
      pickFolder: askTest('pickFolder'),
      pickSavePath: askTest('pickSavePath'),
      openExternal: askTest('openExternal'),
      openPath: askTest('openPath'),
      revealPath: askTest('revealPath'),
      ...(installed && standInFor(installed)),
    },
    onPage(page) {
      lent ??= lend(page)
      tell({ browser: page.browser().process()?.pid })
    },
  },
  settings,
  {
    requestFetch: vendors ? throughVendors(vendors, createDesktopFetch()) : undefined,
    loadPackageUpdater: async () =>
      createPackageUpdater({ version, folder: userData, install: () => console.log('The installer runs') }),
  },
)
if (lent) tell({ started: true })
