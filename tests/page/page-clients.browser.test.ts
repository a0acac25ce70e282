/*
 * Runs the page's own client code in a real app window and checks uploads, streams, pictures and
 * paid generations there. A bundle of the clients is built once and evaluated in the page, where
 * the tests reach it as `window.clients`. The tests share one window and its stored files, so a
 * changed network limit or a replaced `fetch` must be put back before the next one. A reload drops
 * the lent clients, and they have to be lent again.
 */
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { build, type Rolldown } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestDesk, type TestApp, type TestDesk } from '#tests/support/app'

/**
 * Only a type, so nothing of the page's code is loaded in Node; it types the functions that run in
 * the window.
 */
type Clients = typeof import('./page-clients.ts')

/**
 * The folder is made for this file alone, which is why the end can remove all of it through
 * `dirname(film)`.
 */
const film = join(mkdtempSync(join(tmpdir(), 'quorvex-film-')), 'clip.mov')
const FILM_BYTES = 2_000_000

let desk: TestDesk
let app: TestApp
let page: Page
beforeAll(async () => {
  desk = await openTestDesk()
  app = await desk.start({ watchesRequests: true })
  page = app.page
  await lendClients()
})
afterAll(async () => {
  rmSync(dirname(film), { recursive: true })
  await desk[Symbol.asyncDispose]()
})

/**
 * Holds the promise and not the code, so lending the clients again after a reload reuses the first
 * build.
 */
let bundle: Promise<string> | undefined
async function buildClients() {
  const root = join(import.meta.dirname, '../..')
  const output = (await build({
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      write: false,
      lib: { entry: join(root, 'tests/page/page-clients.ts'), formats: ['iife'], name: 'clients' },
    },
  })) as Rolldown.RolldownOutput[]
  // A library build gives one output for each format; with one format and one entry, the code is
  // the first chunk of the first output.
  return output[0]!.output[0].code
}

/** Puts the page's own clients within reach of these tests, in the window that the app has opened. */
async function lendClients(owner = 'user:local') {
  await page.evaluate(`${await (bundle ??= buildClients())}; window.clients = clients`)
  await page.evaluate(name => {
    const { setWorkspaceSession } = (window as unknown as { clients: Clients }).clients
    setWorkspaceSession(name, '', 'default')
  }, owner)
}

/** Picks a film as the user does, and gives its upload once the page has told some of the progress. */
async function startSlowUpload(path: string) {
  // At 1,000,000 bytes a second the film of 2,000,000 takes about two seconds, long enough to act
  // in the middle. The limit stays on the page until it is lifted with null.
  await page.emulateNetworkConditions({ upload: 1_000_000, download: -1, latency: 0 })
  writeFileSync(film, new Uint8Array(FILM_BYTES))
  // The input never joins the document; its handle is enough to give it a file from the disk,
  // which the page then sees as a picked one.
  const input = await page.evaluateHandle(() =>
    Object.assign(document.createElement('input'), { type: 'file' }),
  )
  await input.uploadFile(film)
  const upload = await input.evaluateHandle((picker, name) => {
    const { createWorkspaceFileClient } = (window as unknown as { clients: Clients }).clients
    const told: number[] = []
    const files = createWorkspaceFileClient('quorvex:user:local')
    const write = files.write(name, picker.files![0]!, true, undefined, percent => told.push(percent))
    const ended = write.then(
      () => 'saved',
      (error: Error) => error.message,
    )
    // The promise travels inside an object because `evaluateHandle` would wait for a bare one and
    // return only after the upload. A failure has already become its message, so it can't surface
    // as an unhandled rejection.
    return { told, ended }
  }, path)
  await expect.poll(() => upload.evaluate(({ told }) => told.at(-1) ?? 0)).toBeGreaterThan(10)
  return upload
}

/**
 * Lists the project that the page is in at the moment of the call, so the same call answers
 * differently after a turn to another project.
 */
const listFiles = () =>
  page.evaluate(async () => {
    const { createWorkspaceFileClient, getWorkspaceScope, workspaceStorageKey } = (
      window as unknown as { clients: Clients }
    ).clients
    const { owner, project } = getWorkspaceScope()
    const { entries } = await createWorkspaceFileClient(workspaceStorageKey(owner, project)).list()
    return entries.filter(({ type }) => type === 'file').map(({ path, name, size }) => ({ path, name, size }))
  })

test('an upload that breaks off is tried again, and leaves one file', async () => {
  const broken = await startSlowUpload('clips/1.mov')
  // The browser reads a picked file from the disk while it sends, so cutting it to nothing midway
  // breaks the request off.
  truncateSync(film) // as when its disk is pulled out
  expect(await broken.evaluate(({ ended }) => ended)).toBe('上传连接中断，请重试')
  expect(await listFiles()).toEqual([])

  // Writes the film anew at its full size before picking it, so the second try has all its bytes
  // again.
  const again = await startSlowUpload('clips/1.mov')
  expect(await again.evaluate(({ ended }) => ended)).toBe('saved')
  const told = await again.evaluate(({ told }) => told)
  // Progress must not run backwards, and the end may be told only once: 40, 70, 100 passes, while
  // 40, 100, 100 does not.
  expect(told).toEqual(told.toSorted((a, b) => a - b))
  expect(told.filter(percent => percent === 100)).toHaveLength(1)
  // The entry is named after the picked file, not after the last part of its path.
  expect(await listFiles()).toEqual([{ path: 'clips/1.mov', name: 'clip.mov', size: FILM_BYTES }])
})

test('an upload stays in its project when the page turns to another', async () => {
  const upload = await startSlowUpload('clips/2.mov')
  const turn = (project: string) =>
    page.evaluate(id => (window as unknown as { clients: Clients }).clients.setWorkspaceProject(id), project)
  const other = await page.evaluate(async () => {
    const init = { method: 'POST', body: JSON.stringify({ name: 'Other' }) }
    const { project } = await (await fetch('/api/imagine/workspace/projects', init)).json()
    return project.id as string
  })
  // Happens while the film is still on its way, so the upload ends with the page already in the
  // other project.
  await turn(other)
  expect(await upload.evaluate(({ ended }) => ended)).toBe('saved')
  expect(await listFiles()).toEqual([])
  await turn('default')
  // Looks for one path and not for the whole list, since the film of the test before lies in this
  // project too.
  expect((await listFiles()).map(({ path }) => path)).toContain('clips/2.mov')
  // Without this the 40 MB of the next test would creep along at one megabyte a second.
  await page.emulateNetworkConditions(null)
})

test('beside all streams and a playing film, the page still gets its answers', async () => {
  const answered = await page.evaluate(async () => {
    const { createWorkspaceFileClient, fetchStream, withStreamSlot } = (
      window as unknown as { clients: Clients }
    ).clients
    await createWorkspaceFileClient('quorvex:user:local').write(
      'long.mov',
      new File([new Uint8Array(40_000_000)], 'long.mov'),
      true,
    )
    const ended = new AbortController()
    const init = { cache: 'no-store', signal: ended.signal } as const
    // a long reply that nobody reads keeps its connection
    const open = (send: typeof fetchStream) => send('/api/imagine/workspace/files?path=long.mov', init)
    const stream = (sort: 'work' | 'listening') =>
      new Promise(begun => {
        // The outer promise resolves with the reply, but the one handed to `withStreamSlot` never
        // settles, so the slot stays taken.
        const hold = () => open(fetchStream).then(reply => new Promise<void>(() => begun(reply)))
        void withStreamSlot(hold, undefined, sort)
      })
    // Goes on only when three streams of each sort have their replies, so all six are open
    // together.
    await Promise.all((['work', 'listening'] as const).flatMap(sort => [1, 2, 3].map(() => stream(sort))))
    // The plain `fetch` stands for the film: a seventh long reply whose body nobody reads.
    await open(fetch)
    // If no connection is left for it, the time limit rejects the request after 20 seconds instead
    // of letting it hang.
    const { ok } = await fetch('/api/imagine/session', { signal: AbortSignal.timeout(20_000) })
    // One signal ends all the held replies, which frees their connections for the tests that
    // follow.
    ended.abort()
    return ok
  })
  expect(answered).toBe(true)
})

test('a picture follows its file', async () => {
  const widths = await page.evaluate(async () => {
    const { createWorkspaceFileClient, loadImage } = (window as unknown as { clients: Clients }).clients
    const files = () => createWorkspaceFileClient('quorvex:user:local')
    // The width tells the versions apart: 16 is the first picture, 32 the one that replaces it.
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
    // Goes past the client, which therefore learns nothing of the new picture yet; the next `show`
    // still gives 16.
    await fetch(address, { method: 'PUT', headers: { 'content-type': 'image/png' }, body })
    await show()
    // The listing brings the news of the changed file, and the watcher then draws the third width,
    // 32, by itself.
    await files().list()
    while (shown.length < 3) await new Promise(resolve => setTimeout(resolve, 20))
    return shown
  })
  expect(widths).toEqual([16, 16, 32])
})

test('a drawing that only a browser can show goes out as a picture', async () => {
  const sent = await page.evaluate(async () => {
    const { createGenerationClient, createWorkspaceFileClient } = (window as unknown as { clients: Clients })
      .clients
    const files = createWorkspaceFileClient('quorvex:user:local')
    const bodies: { references?: string[] }[] = []
    // Only the list of models and the estimate are answered here; the rest, such as writing the
    // drawings, goes to the real `fetch`.
    const send = window.fetch
    window.fetch = async (address, init) => {
      if (String(address).endsWith('/media/models')) return Response.json({ code: 200, data: [] })
      if (!String(address).endsWith('/estimate')) return send(address, init)
      bodies.push(JSON.parse(String(init!.body)))
      return Response.json({ points: 1 })
    }
    const estimate = async (width: number, height: number) => {
      const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"/>`
      const [path, mimeType] = [`${width}.svg`, 'image/svg+xml']
      await files.write(path, new Blob([drawing], { type: mimeType }), true)
      const images = [{ path, mimeType }]
      const request = { providerId: 'quorvex', modelId: 'm', prompt: '', images, edit: { mask: '' } }
      return createGenerationClient(() => files)
        .estimateImage(request)
        .then(
          () => 'sent',
          (error: Error) => error.message,
        )
    }
    // 9000 by 100 is just 900,000 pixels, far below the total allowed, so it is the side above
    // 8192 that gets the second drawing refused.
    const results = [await estimate(40, 30), await estimate(9000, 100)]
    window.fetch = send
    return { results, references: bodies.flatMap(({ references = [] }) => references) }
  })
  expect(sent.results).toEqual(['sent', '图片超过局部编辑上限（单边 8192 像素、合计 3600 万像素）'])
  // There is one reference for two estimates: the refused drawing adds none.
  expect(sent.references).toEqual([expect.stringMatching(/^data:image\/png;base64,iVBOR/)])
})

test('a picture that is being made when the page reloads appears in the new page, paid once', async () => {
  await app.signIn()
  // Runs once before the reload and once after it. The first run finds no job and orders the
  // picture; the second finds the id, as `sessionStorage` outlives a reload, and resumes it.
  const order = () =>
    page.evaluate(async () => {
      const { createGenerationClient, createWorkspaceFileClient, getWorkspaceScope, workspaceStorageKey } = (
        window as unknown as { clients: Clients }
      ).clients
      const files = () => createWorkspaceFileClient(workspaceStorageKey(getWorkspaceScope().owner))
      const client = createGenerationClient(files)
      const kept = sessionStorage.getItem('job')
      const request = {
        providerId: 'quorvex',
        modelId: 'gpt-image-2',
        prompt: '!slow 3\n雪地里的狐狸',
        size: '256x256',
        outputDirectory: 'assets/fox',
        onTask: (id: string) => sessionStorage.setItem('job', id),
      }
      const [picture] = kept ? await client.resumeImage(kept, request) : await client.generateImage(request)
      const image = new Image()
      image.src = files().url(picture!.path)
      await image.decode()
      return image.naturalWidth
    })
  const points = () =>
    page.evaluate(async () => {
      const { session } = await (await fetch('/api/imagine/session?fresh=1')).json()
      return session.user.points as number
    })
  await lendClients('ann')
  const before = await points()
  // The reload destroys the page's context and rejects this call, so the handler is attached at
  // once and not when the result is wanted.
  const lost = order().catch(() => 'the page is gone')
  await expect.poll(() => page.evaluate(() => sessionStorage.getItem('job'))).toBeTruthy()
  // The price can be measured only after the points have been taken; read earlier, it would be 0.
  await expect.poll(points).toBeLessThan(before)
  const price = before - (await points())
  await Promise.all([page.waitForNavigation(), page.evaluate(() => void window.quorDesktop!.reload())])
  expect(await lost).toBe('the page is gone')
  await lendClients('ann')
  expect(await order()).toBe(256)
  // If the picture costs 5 points, the fall from the start must still be 5 here; a second payment
  // would make it 10.
  expect(before - (await points())).toBe(price)
  const { total } = await page.evaluate(async () => (await fetch('/api/imagine/history')).json())
  expect(total).toBe(1)
})
