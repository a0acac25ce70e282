import type { Page } from 'puppeteer-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect } from 'vitest'
import { openTestPage, type TestPage } from '#tests/support/test-page'

/** The sample page, fresh for each test of a file. What it complains of fails the test, unless it is expected. */
export function useScenePage() {
  let site: TestPage
  let page: Page
  let complaints: string[]

  beforeAll(async () => {
    site = await openTestPage('scene')
  })
  afterAll(() => site?.[Symbol.asyncDispose]())
  beforeEach(async () => {
    page = await site.visit()
    complaints = []
    page.on('pageerror', error => complaints.push(String(error)))
    page.on('console', line => {
      const isComplaint = line.type() !== 'info' && /^(THREE|\[[a-z])|Content Security/i.test(line.text())
      if (isComplaint) complaints.push(line.text())
    })
    page.on('request', request => {
      const isOwn = /^(data|blob):/.test(request.url()) || request.url().startsWith(site.origin)
      if (!isOwn) complaints.push(`asked for ${request.url()}`)
    })
    await page.setViewport({ width: 320, height: 180 })
    await page.waitForFunction(() => window.sample)
  })
  afterEach(async () => {
    await page.close()
    expect(complaints).toEqual([])
  })

  return {
    get page() {
      return page
    },
    get site() {
      return site
    },
    show: (document: Record<string, unknown>, options = {}) =>
      page.evaluate((document, options) => window.sample.show(document, options), document, options),
    colorAt: (x = 0.5, y = 0.5) =>
      page.evaluate((x, y) => window.sample.colorAt(window.sample.runtime, x, y), x, y),
    frames: (count: number) =>
      page.evaluate(async count => {
        while (count-- > 0) await new Promise(requestAnimationFrame)
      }, count),
    /** What the page has complained of so far, which then counts as expected. */
    takeComplaints: () => complaints.splice(0),
  }
}
