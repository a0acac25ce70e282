import type { Browser, CDPSession, Target } from 'puppeteer-core'
import { runBrowser } from './run-browser.ts'

/** The running browser, and the one session that sees all of it. */
export type ChromiumBrowser = {
  puppeteer: Browser
  root: CDPSession
  /** The window that the browser started with; the first window of the app takes it over. */
  firstPage: Target
}

export type BrowserStart = {
  executable: string
  profile: string
  headless: boolean
  /** A colour such as "#0b0b0c", or "". */
  background: string
  switches: Record<string, string | true>
  env: NodeJS.ProcessEnv
}

/**
 * An empty page. The browser makes the name of the window's class of what stands before the "?", and keeps the
 * window's place under that name, which mustn't have a dot.
 */
const FIRST_ADDRESS = 'data:Quorvex?,'

/** Shown until the first window knows its page, in the colour that follows it. */
const BLANK_PAGE =
  'data:text/html,<meta name="color-scheme" content="light dark"><title>Quorvex</title>' +
  `<body onload='document["bgColor"]=location["hash"]'>`

/** The browser's own features that would call the network, ask the user or change what the page sees. */
const UNWANTED_FEATURES = [
  'AutofillServerCommunication',
  'CertificateTransparencyComponentUpdater',
  'GlobalMediaControls',
  // sandboxed frames stay in the page's process, where our scripts hold the browser's shortcuts
  'IsolateSandboxedIframes',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'Translate',
]

/** The discard port of this device: what the browser asks its maker there stays unasked. */
const NOWHERE = 'http://127.0.0.1:9/'

const FIXED_SWITCHES: Record<string, string | true> = {
  'component-updater': `url-source=${NOWHERE}`,
  'disable-background-networking': true,
  'disable-breakpad': true,
  'disable-client-side-phishing-detection': true,
  'disable-component-extensions-with-background-pages': true,
  'disable-component-update': true,
  'disable-default-apps': true,
  'disable-domain-reliability': true,
  'disable-extensions': true,
  'disable-pinch': true,
  'disable-search-engine-choice-screen': true,
  'disable-sync': true,
  // cookies otherwise know no ports, and the window's would go to every server of this device
  'enable-features': 'EnablePortBoundCookies',
  // draws a stage without a graphics card, too; what is unsafe about it are strangers' pages, and here are none
  'enable-unsafe-swiftshader': true,
  'gaia-url': NOWHERE,
  'hide-crash-restore-bubble': true,
  'no-default-browser-check': true,
  'no-first-run': true,
  'no-pings': true,
  // the profile keeps no passwords, so the system's key ring needn't be unlocked for it
  'password-store': 'basic',
}

export async function startBrowser(start: BrowserStart): Promise<ChromiumBrowser> {
  const puppeteer = await runBrowser(start.executable, commandLine(start), start.env)
  const [root, firstPage] = await Promise.all([
    puppeteer.target().createCDPSession(),
    puppeteer.waitForTarget(target => target.type() === 'page'),
  ])
  const session = await firstPage.createCDPSession()
  await session.send('Page.navigate', { url: BLANK_PAGE + start.background })
  await session.detach()
  return { puppeteer, root, firstPage }
}

function commandLine({ profile, headless, switches }: Omit<BrowserStart, 'env'>): string[] {
  const { 'disable-features': unwanted = '', ...others } = switches
  const all: Record<string, string | true> = {
    ...FIXED_SWITCHES,
    ...others,
    'disable-features': [...UNWANTED_FEATURES, ...String(unwanted).split(',')].filter(Boolean).join(','),
    'user-data-dir': profile,
    class: 'Quorvex',
    app: FIRST_ADDRESS,
  }
  if (headless) Object.assign(all, { headless: 'new', 'hide-scrollbars': true })
  // root can't have the browser's sandbox, and the browser would say so in a bar above the page
  if (process.getuid?.() === 0) Object.assign(all, { 'no-sandbox': true, 'test-type': true })
  return Object.entries(all).map(([key, value]) => (value === true ? `--${key}` : `--${key}=${value}`))
}
