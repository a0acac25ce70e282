import { fork } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, globSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { connect, type ConnectionTransport, type Page, type Target } from 'puppeteer-core'
import type { HostSettings } from '#host/settings'
import type { Shell } from '#shell/shell'
import { startCloud } from '#tools/local-cloud/cloud'
import { searchAddress } from '#tools/local-cloud/search/address'
import { builtPage } from '#tools/setup/page-build'

/** Milliseconds until something that doesn't show counts as missing: also a busy machine needs less. */
const PATIENCE = 60_000

/**
 * What a test can answer in the desktop's place. Unanswered, files are saved as proposed, other dialogs are cancelled
 * and programs do nothing.
 */
export type DesktopAnswers = Pick<
  Shell,
  'showError' | 'ask' | 'pickFolder' | 'pickSavePath' | 'openExternal' | 'openPath' | 'revealPath'
>

type ProtocolMessage = {
  id?: number
  method?: string
  params?: unknown
  sessionId?: string
  result?: unknown
  error?: { message: string }
}
export type FromApp =
  | { started: true }
  | { browser: number | undefined }
  | { protocol: ProtocolMessage }
  | { question: number; name: keyof DesktopAnswers; args: unknown[] }
  | { tray: string[] }
export type FromTest =
  { protocol: ProtocolMessage } | { question: number; answer: unknown } | { tray: string }

export type TestDesk = Awaited<ReturnType<typeof openTestDesk>>
export type TestApp = Awaited<ReturnType<TestDesk['start']>>

/**
 * A user's desk with nothing on it: empty folders and a cloud service of its own, until it is disposed of. The app
 * can be started on it again and again, and finds what it left.
 */
export async function openTestDesk() {
  const folder = mkdtempSync(join(tmpdir(), 'quorvex-desk-'))
  const cloud = await startCloud({ directory: join(folder, 'cloud'), port: 0 })
  const home = join(folder, 'home')
  const downloads = join(home, 'Downloads')
  mkdirSync(downloads, { recursive: true })
  const env = {
    ...process.env,
    QUOR_DESKTOP_DATA_DIR: join(folder, 'data'),
    QUOR_DESKTOP_AGENT_HOME: home,
    QUOR_CLOUD_ORIGIN: cloud.origin,
    QUOR_WEB_SEARCH_URL: searchAddress(cloud.origin),
    QUOR_ALLOW_INSECURE_CLOUD_ORIGIN: '1',
    QUOR_DESKTOP_UPDATE_FEED: `${cloud.origin}/desktop-downloads/updates`,
    DISPLAY: '',
    WAYLAND_DISPLAY: '',
    HOME: home,
    XDG_CONFIG_HOME: join(home, '.config'),
    XDG_DATA_HOME: join(home, '.local/share'), // and in it the trash
    XDG_CACHE_HOME: join(home, '.cache'),
    LANG: 'C.UTF-8',
    LC_ALL: '',
    LANGUAGE: 'zh_CN',
  }
  /** Every process that the app has started here, and that still runs. */
  const processes = () =>
    globSync('/proc/[0-9]*/environ')
      .filter(file => readEnvironment(file).includes(`=${folder}/`))
      .map(file => Number(file.split('/')[2]))

  /** Ends whatever still runs, since an app that a failed test has left behind keeps every next one out. */
  async function endApps() {
    for (let left = processes(); left.length; left = processes()) {
      for (const pid of left) kill(pid)
      await sleep(20)
    }
  }

  return {
    data: env.QUOR_DESKTOP_DATA_DIR,
    home,
    downloads,
    cloud,
    processes,
    endApps,
    start({ userData = 'user', ...options }: StartOptions = {}) {
      const settings = join(folder, userData)
      if (process.env.VITEST) drawHalfTheFrames(join(settings, 'Partitions')) // a benchmark counts them all
      return startApp({ ...env, ...options.env, QUOR_DESKTOP_USER_DATA_DIR: settings }, options)
    },
    async [Symbol.asyncDispose]() {
      await endApps()
      await cloud.stop()
      rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
    },
  }
}

/**
 * Has a new browser profile spare the battery: it shows 30 frames a second in place of 60. Here the processor draws
 * them, and all tests share it.
 */
function drawHalfTheFrames(profile: string) {
  const file = join(profile, 'Local State')
  if (existsSync(file)) return
  try {
    mkdirSync(profile, { recursive: true })
    writeFileSync(file, JSON.stringify({ performance_tuning: { battery_saver_mode: { state: 3 } } }))
  } catch {
    // what the app says to such a folder is for the test to see
  }
}

export type StartOptions = {
  settings?: Partial<HostSettings>
  answers?: Partial<DesktopAnswers>
  /** Another name stands for another build, which keeps its own window and lock. */
  userData?: string
  /** The origin of a stand-in that answers for every https address. */
  vendors?: string
  /** Further arguments of the command line. */
  args?: string[]
  /** Starts it as a build that is installed on another system. */
  installed?: { platform: 'darwin' | 'win32'; executable?: string }
  /** The folder of a packed app, which runs in place of the sources. */
  packed?: string
  /**
   * Whether the test looks at the page's requests, or steers them. All that the browser has to say of them is a tenth of
   * the work of loading the page.
   */
  watchesRequests?: boolean
  env?: Record<string, string>
}

async function startApp(
  env: NodeJS.ProcessEnv,
  {
    settings = {},
    answers = {},
    vendors = '',
    args = [],
    installed,
    packed,
    watchesRequests = false,
  }: Omit<StartOptions, 'userData'>,
) {
  const program = packed
    ? join(packed, 'tests/support/app-process.js')
    : join(import.meta.dirname, 'app-process.ts')
  const webRoot = packed ? join(packed, 'dist/page') : builtPage()
  const app = fork(
    program,
    [JSON.stringify({ settings: { webRoot, ...settings }, installed }), vendors, ...args],
    {
      env,
      execArgv: packed ? ['--no-strip-types'] : [],
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    },
  )
  const exited = once(app, 'exit').then(([code]) => code as number | null)
  const output: string[] = []
  for (const stream of [app.stdout, app.stderr]) stream?.on('data', text => output.push(String(text)))
  // an app that has just ended hears nothing, and that's no error
  const tell = (message: FromTest) => app.connected && app.send(message, () => {})

  const asked: Array<{ name: keyof DesktopAnswers; args: unknown[] }> = []
  const started = Promise.withResolvers<boolean>()
  let browserProcess: number | undefined
  let trayMenu: string[] = []
  const transport: ConnectionTransport = {
    send: text => tell({ protocol: JSON.parse(text) }),
    close() {},
  }
  app.on('message', async (message: FromApp) => {
    if ('protocol' in message) transport.onmessage?.(JSON.stringify(message.protocol))
    else if ('browser' in message) browserProcess ??= message.browser
    else if ('started' in message) started.resolve(true)
    else if ('tray' in message) trayMenu = message.tray
    else {
      const { question, name, args } = message
      asked.push({ name, args })
      const answer = answers[name] as ((...args: unknown[]) => unknown) | undefined
      tell({ question, answer: answer ? await answer(...args) : unanswered(name, args) })
    }
  })
  void exited.then(() => {
    transport.onclose?.()
    started.resolve(false)
  })

  const running = await started.promise
  // an app that has ended at once has no page, and no test of it asks for one
  const page = running ? await windowPage(transport, watchesRequests) : (null as unknown as Page)
  return {
    /** The window's page. */
    page,
    signIn: (email = 'ann@example.test') => signIn(page, email),
    asked,
    /** The items of its tray's menu. */
    trayMenu: () => trayMenu,
    /** Chooses one of them; "" is a click on the icon itself. */
    useTray: (label: string) => tell({ tray: label }),
    /** The exit code, once the app has ended. */
    exited,
    log: () => output.join(''),
    /** Ends one of its processes as a crash would. */
    kill: (part: 'browser' | 'main') => kill(part === 'main' ? app.pid : browserProcess),
    /** As the system asks it to end. */
    quit() {
      app.kill('SIGTERM')
      return exited
    },
  }
}

async function windowPage(transport: ConnectionTransport, watchesRequests: boolean) {
  const browser = await connect({
    transport,
    defaultViewport: null,
    networkEnabled: watchesRequests,
    issuesEnabled: false,
  })
  const isApp = (candidate: Target) => /^http:\/\/127\.0\.0\.1:/.test(candidate.url())
  const target = await browser.waitForTarget(isApp, { timeout: PATIENCE })
  const page = (await target.page())!
  page.setDefaultTimeout(PATIENCE)
  if (!watchesRequests) refuseRequestWork(page)
  return page
}

/** All this would do nothing, and a test that expects no request would pass whatever the page does. */
function refuseRequestWork(page: Page) {
  const refuse = () => {
    throw new Error('Start the app with `watchesRequests`.')
  }
  const listen = page.on.bind(page)
  page.on = (event, listener) =>
    /^re(quest|sponse)/.test(String(event)) ? refuse() : listen(event, listener)
  page.setRequestInterception = page.setCacheEnabled = page.setOfflineMode = refuse
  page.emulateNetworkConditions = page.waitForNetworkIdle = refuse
}

/** As the sign-in form does it. The local cloud's code is always the same. */
async function signIn(page: Page, email: string) {
  const steps = { 'request-code': { email }, 'verify-code': { email, code: '123456' } }
  for (const [step, body] of Object.entries(steps)) {
    const reply = await page.evaluate(
      (path, text) => fetch(path, { method: 'POST', body: text }).then(response => response.json()),
      `/api/imagine/email/${step}`,
      JSON.stringify(body),
    )
    if (reply.error) throw new Error(reply.error)
  }
}

function unanswered(name: keyof DesktopAnswers, [question]: unknown[]) {
  if (name === 'ask') return (question as { defaultButton: number }).defaultButton
  if (name === 'pickSavePath') {
    const { folder, name: file } = question as { folder: string; name: string }
    return join(folder, file)
  }
  return name === 'openPath' ? '' : null
}

function kill(pid?: number) {
  if (!pid) throw new Error('There is no such process.')
  try {
    process.kill(pid, 'SIGKILL')
  } catch {
    // it has just ended by itself
  }
}

function readEnvironment(file: string) {
  try {
    return readFileSync(file, 'latin1')
  } catch {
    return '' // ended, or somebody else's
  }
}
