import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { build, type Rolldown } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestDesk, type TestApp, type TestDesk } from './app.ts'

type Shell = typeof import('#renderer/shell')

const film = join(mkdtempSync(join(tmpdir(), 'quorvex-film-')), 'clip.mov')
const FILM_BYTES = 2_000_000

let desk: TestDesk
let app: TestApp
let page: Page
beforeAll(async () => {
  desk = await openTestDesk()
  app = await desk.start()
  page = app.page
  await lendShell()
})
afterAll(async () => {
  rmSync(dirname(film), { recursive: true })
  await desk[Symbol.asyncDispose]()
})

/** Puts the page's own clients within reach of these tests, in the window that the app has opened. */
async function lendShell() {
  const root = join(import.meta.dirname, '..')
  const output = (await build({
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      write: false,
      lib: { entry: join(root, 'renderer/shell/index.ts'), formats: ['iife'], name: 'shell' },
    },
  })) as Rolldown.RolldownOutput[]
  await page.evaluate(`${output[0]!.output[0].code}; window.shell = shell`)
  await page.evaluate(() => {
    const { setWorkspaceSession } = (window as unknown as { shell: Shell }).shell
    setWorkspaceSession('user:local', '', 'default')
  })
}

/** Picks a film as the user does, and gives its upload once the page has told some of the progress. */
async function startSlowUpload(path: string) {
  await page.emulateNetworkConditions({ upload: 1_000_000, download: -1, latency: 0 })
  writeFileSync(film, new Uint8Array(FILM_BYTES))
  const input = await page.evaluateHandle(() =>
    Object.assign(document.createElement('input'), { type: 'file' }),
  )
  await input.uploadFile(film)
  const upload = await input.evaluateHandle((picker, name) => {
    const { createWorkspaceFileClient } = (window as unknown as { shell: Shell }).shell
    const told: number[] = []
    const files = createWorkspaceFileClient('quorvex:user:local')
    const write = files.write(name, picker.files![0]!, true, undefined, percent => told.push(percent))
    const ended = write.then(
      () => 'saved',
      (error: Error) => error.message,
    )
    return { told, ended }
  }, path)
  await expect.poll(() => upload.evaluate(({ told }) => told.at(-1) ?? 0)).toBeGreaterThan(10)
  return upload
}

const listFiles = () =>
  page.evaluate(async () => {
    const { createWorkspaceFileClient } = (window as unknown as { shell: Shell }).shell
    const { entries } = await createWorkspaceFileClient('quorvex:user:local').list()
    return entries.filter(({ type }) => type === 'file').map(({ path, name, size }) => ({ path, name, size }))
  })

test('an upload that breaks off is tried again, and leaves one file', async () => {
  const broken = await startSlowUpload('clips/1.mov')
  truncateSync(film) // as when its disk is pulled out
  expect(await broken.evaluate(({ ended }) => ended)).toBe('上传连接中断，请重试')
  expect(await listFiles()).toEqual([])

  const again = await startSlowUpload('clips/1.mov')
  expect(await again.evaluate(({ ended }) => ended)).toBe('saved')
  const told = await again.evaluate(({ told }) => told)
  expect(told).toEqual(told.toSorted((a, b) => a - b))
  expect(told.filter(percent => percent === 100)).toHaveLength(1)
  expect(await listFiles()).toEqual([{ path: 'clips/1.mov', name: 'clip.mov', size: FILM_BYTES }])
})

test('an upload stays in its project when the page turns to another', async () => {
  const upload = await startSlowUpload('clips/2.mov')
  const turn = (project: string) =>
    page.evaluate(id => (window as unknown as { shell: Shell }).shell.setWorkspaceProject(id), project)
  const other = await page.evaluate(async () => {
    const init = { method: 'POST', body: JSON.stringify({ name: 'Other' }) }
    const { project } = await (await fetch('/api/imagine/workspace/projects', init)).json()
    return project.id as string
  })
  await turn(other)
  expect(await upload.evaluate(({ ended }) => ended)).toBe('saved')
  expect(await listFiles()).toEqual([])
  await turn('default')
  expect((await listFiles()).map(({ path }) => path)).toContain('clips/2.mov')
  await page.emulateNetworkConditions(null)
})

test('a picture follows its file', async () => {
  const widths = await page.evaluate(async () => {
    const { createWorkspaceFileClient, loadImage } = (window as unknown as { shell: Shell }).shell
    const files = () => createWorkspaceFileClient('quorvex:user:local')
    const draw = (width: number) => {
      const canvas = new OffscreenCanvas(width, 8)
      canvas.getContext('2d')!.fillRect(0, 0, 1, 1)
      return canvas.convertToBlob()
    }
    const shown: number[] = []
    const show = async () => shown.push((await loadImage(files().url('p.png'))).image.naturalWidth)
    const { revision } = await files().write('p.png', await draw(16), true)
    await show()
    files().watchUrl('p.png', () => void show())
    // another window's page
    const address = `/api/imagine/workspace/files?path=p.png&revision=${revision}`
    const body = await draw(32)
    await fetch(address, { method: 'PUT', headers: { 'content-type': 'image/png' }, body })
    await show()
    await files().list()
    while (shown.length < 3) await new Promise(resolve => setTimeout(resolve, 20))
    return shown
  })
  expect(widths).toEqual([16, 16, 32])
})
