import type { Browser, BrowserContext, Protocol } from 'puppeteer-core'
import { withoutSecrets } from '#adapters/device/child-environment'
import { failure } from '#contracts/errors'

export type LaunchedBrowser = {
  browser: Browser
  /** Shares nothing with any other, and downloads nothing. */
  context: BrowserContext
  /** How the same browser would name itself in a window. */
  identity: { userAgent: string; userAgentMetadata: Protocol.Emulation.UserAgentMetadata }
  close(): Promise<void>
}

export const VIEWPORT = { width: 1280, height: 800, deviceScaleFactor: 1 }

const GRACE_MS = 3000
const SWITCHES = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-blink-features=AutomationControlled',
  '--window-size=1280,800',
  '--screen-info={1280x800}',
]

/**
 * Starts a browser on a temporary profile. It never outlives the app: the library kills it when this process exits,
 * and after a crash it ends with its pipe.
 */
export async function launchBrowser(
  executablePath: string,
  visible: boolean,
  signal: AbortSignal,
): Promise<LaunchedBrowser> {
  const { launch } = await import('puppeteer-core')
  signal.throwIfAborted()
  // the library would obey the signal for the browser's whole life, and ours is meant for the start
  const starting = new AbortController()
  const giveUp = () => starting.abort(signal.reason)
  signal.addEventListener('abort', giveUp)
  let browser: Browser | undefined
  try {
    browser = await launch({
      executablePath,
      headless: !visible,
      pipe: true,
      defaultViewport: VIEWPORT,
      timeout: 15_000,
      protocolTimeout: 20_000,
      signal: starting.signal,
      handleSIGINT: false,
      handleSIGTERM: false,
      handleSIGHUP: false,
      ignoreDefaultArgs: ['--enable-automation'],
      args: process.getuid?.() === 0 ? [...SWITCHES, '--no-sandbox'] : SWITCHES, // root can't have the sandbox
      // it puts a socket into the temporary folder, and the path of the app's own can be too long for one
      env: { ...withoutSecrets(process.env), TMPDIR: undefined },
    })
    const identity = await readIdentity(browser)
    const context = await browser.createBrowserContext({ downloadBehavior: { policy: 'deny' } })
    return { browser, context, identity, close: closeBrowser.bind(null, browser) }
  } catch (error) {
    if (browser) await closeBrowser(browser)
    signal.throwIfAborted()
    throw error
  } finally {
    signal.removeEventListener('abort', giveUp)
  }
}

type ClientHints = Protocol.Emulation.UserAgentMetadata & { uaFullVersion: string }
type HintedNavigator = { userAgentData?: { getHighEntropyValues(names: string[]): Promise<ClientHints> } }

/** Only a trusted page is told the client hints. */
async function readIdentity(browser: Browser) {
  const page = await browser.newPage()
  await page.goto('chrome://version/', { waitUntil: 'domcontentloaded' })
  const { userAgent, hints } = await page.evaluate(async () => ({
    userAgent: navigator.userAgent,
    hints: await (navigator as HintedNavigator).userAgentData?.getHighEntropyValues([
      'architecture',
      'bitness',
      'formFactors',
      'fullVersionList',
      'model',
      'platformVersion',
      'uaFullVersion',
      'wow64',
    ]),
  }))
  await page.close()
  if (!hints) throw failure('无法读取浏览器客户端信息，请升级此设备 Chrome 或 Edge')
  const { uaFullVersion: fullVersion, ...others } = hints
  return {
    userAgent: userAgent.replace('HeadlessChrome/', 'Chrome/'),
    userAgentMetadata: { ...others, fullVersion },
  }
}

async function closeBrowser(browser: Browser) {
  const kill = () => browser.process()?.kill('SIGKILL')
  const timer = setTimeout(kill, GRACE_MS)
  await browser.close().catch(kill)
  clearTimeout(timer)
}
