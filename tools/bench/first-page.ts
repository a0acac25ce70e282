import { gzipSync } from 'node:zlib'
import type { Browser } from 'puppeteer-core'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { launchBrowser } from '#tests/support/browser'
import { builtPage } from '#tools/setup/page-build'
import type { Comparison } from './comparison.ts'

/** What the page loads before its first screen, against what we allow it. */
export async function compareFirstScript(): Promise<Comparison> {
  await using browser = await launchBrowser()
  const { scriptBytes } = await openPage(browser, builtPage())
  return {
    name: 'First script, compressed',
    unit: 'KB',
    ours: scriptBytes / 1000,
    bare: 350,
    goal: 'under 1',
  }
}

/** From navigation to a page that takes clicks, in a fresh browser profile, against an empty page. */
export async function compareFirstPage(): Promise<Comparison> {
  await using browser = await launchBrowser()
  const ours: number[] = []
  const bare: number[] = []
  for (let round = 0; round < 5; round++) {
    ours.push((await openPage(browser, builtPage())).milliseconds)
    bare.push((await openPage(browser)).milliseconds)
  }
  return {
    name: 'First page',
    unit: 'ms',
    ours: Math.min(...ours),
    bare: Math.min(...bare),
    goal: 'under 1000 ms',
  }
}

/** The same in Tamil, whose texts are the longest, against English. */
export async function compareFirstPageInTamil(): Promise<Comparison> {
  await using browser = await launchBrowser()
  const times = { ta: [] as number[], en: [] as number[] }
  for (let round = 0; round < 7; round++) {
    for (const language of ['ta', 'en'] as const) {
      times[language].push((await openPage(browser, builtPage(), `/?lang=${language}`)).milliseconds)
    }
  }
  return {
    name: 'First page in Tamil',
    unit: 'ms',
    ours: Math.min(...times.ta),
    bare: Math.min(...times.en),
    goal: 'under 1.3',
  }
}

async function openPage(browser: Browser, webRoot?: string, path = '/') {
  const runtime = await startTestRuntime(webRoot ? { webRoot } : {})
  const profile = await browser.createBrowserContext()
  await profile.setCookie({ name: 'quor_desktop', value: runtime.token, domain: '127.0.0.1' })
  const page = await profile.newPage()
  const scripts: Promise<number>[] = []
  page.on('response', response => {
    if (response.request().resourceType() !== 'script') return
    const size = response.buffer().then(script => gzipSync(script).length)
    scripts.push(size.catch(() => 0)) // one that isn't waited for below can be cut off by the page's end
  })
  const start = performance.now()
  await page.goto(runtime.address + path, { waitUntil: 'domcontentloaded' })
  if (webRoot) await page.waitForSelector('#root button')
  const milliseconds = performance.now() - start
  const scriptBytes = (await Promise.all(scripts)).reduce((sum, bytes) => sum + bytes, 0)
  await profile.close()
  await runtime.stop()
  return { milliseconds, scriptBytes }
}
