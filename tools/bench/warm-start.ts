/*
 * Times starts up to the sign that a window is there: a line in the app's output, or a page target
 * of the bare browser. Each comparison works in a temporary folder of its own, where the runs of a
 * command share their profile and data; that is what makes them warm after the first.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { launch } from 'puppeteer-core'
import { stageApp } from '#scripts/stage'
import { findChromium } from '#shell/chromium/find-chromium'
import { builtPage } from '#tools/setup/page-build'
import type { Comparison } from './comparison.ts'

/** From the command to a usable page, against the browser alone with a blank window. */
export const compareWarmStart = () =>
  inFolder(async folder => {
    const ours = await fastestWarm(() => openApp(folder, ['tools/setup/run.mjs', 'start']))
    const bare = await fastestWarm(() => openBlankWindow(join(folder, 'blank')))
    return { name: 'Warm start', unit: 'ms', ours, bare, goal: 'under 4' }
  })

/** The app as a package holds it, against its sources. */
export const comparePackedStart = () =>
  inFolder(async folder => {
    const packed = join(folder, 'app')
    stageApp(process.cwd(), { folder: packed, page: builtPage() })
    const ours = await fastestWarm(() => openApp(folder, [join(packed, 'apps/desktop/host/main.js')]))
    const bare = await fastestWarm(() => openApp(folder, ['apps/desktop/host/main.ts']))
    return { name: 'Packed start', unit: 'ms', ours, bare, goal: 'under 1.2' }
  })

async function inFolder(compare: (folder: string) => Promise<Comparison>) {
  const folder = mkdtempSync(join(tmpdir(), 'quorvex-bench-'))
  try {
    // Without `await` here, `finally` would remove the folder while the comparison still runs in
    // it.
    return await compare(folder)
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
  }
}

/** The first run fills caches and profiles, and doesn't count. */
async function fastestWarm(run: () => Promise<number>) {
  await run()
  // Runs follow one another, as each `await` ends before the next call; of 410, 395 and 402 the
  // result is 395.
  return Math.min(await run(), await run(), await run())
}

async function openApp(folder: string, command: string[]) {
  const env = {
    ...process.env,
    QUOR_DESKTOP_USER_DATA_DIR: join(folder, 'user'),
    QUOR_DESKTOP_DATA_DIR: join(folder, 'data'),
  }
  const start = performance.now()
  const app = spawn('node', command, { env, stdio: ['ignore', 'pipe', 'inherit'] })
  let shown = 0
  for await (const text of app.stdout.setEncoding('utf8')) {
    // After the line has come, the rest of the output is still read, up to its end, but changes
    // nothing.
    if (shown || !text.includes('Quorvex：')) continue
    shown = performance.now() - start
    app.kill()
  }
  if (app.exitCode === null) await once(app, 'exit')
  // A time of 0 would win as the fastest, so output that ends without the line is an error.
  if (!shown) throw new Error('The app did not open its window.')
  return shown
}

async function openBlankWindow(userDataDir: string) {
  const start = performance.now()
  // Chromium doesn't start as root with its sandbox on; Windows has no `getuid`, hence the
  // optional call.
  const args = ['--app=about:blank', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])]
  const browser = await launch({ executablePath: findChromium(), userDataDir, pipe: true, args })
  await browser.waitForTarget(target => target.type() === 'page')
  const shown = performance.now() - start
  await browser.close()
  return shown
}
