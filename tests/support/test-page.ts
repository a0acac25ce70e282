import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { launchBrowser } from './browser.ts'

export type TestPage = Awaited<ReturnType<typeof openTestPage>>

/** Builds a folder of `tests/pages` and has the app's own server show it, under the app's content policy. */
export async function openTestPage(name: string) {
  const webRoot = mkdtempSync(join(tmpdir(), `quorvex-${name}-`))
  await build({
    configFile: join(import.meta.dirname, '../../vite.config.ts'),
    root: join(import.meta.dirname, '../pages', name),
    publicDir: join(import.meta.dirname, '../../renderer/public'),
    logLevel: 'error',
    build: { outDir: webRoot },
  })
  const runtime = await startTestRuntime({ webRoot })
  const browser = await launchBrowser()
  await browser.setCookie({ name: 'quor_desktop', value: runtime.token, domain: '127.0.0.1' })
  return {
    browser,
    origin: runtime.address,
    /** What is put here is served beside the page. */
    webRoot,
    /** The page in a new tab. */
    async visit(query = '') {
      const page = await browser.newPage()
      await page.goto(new URL(`/${query}`, runtime.address).href)
      return page
    },
    async [Symbol.asyncDispose]() {
      await browser.close()
      await runtime.stop()
      rmSync(webRoot, { recursive: true, force: true })
    },
  }
}
