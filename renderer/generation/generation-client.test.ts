import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { createWorkspaceFileClient } from '#renderer/files'
import { installWorkspaceRequestHeaders } from '#renderer/requests'
import {
  getWorkspaceScope,
  setWorkspaceProject,
  setWorkspaceSession,
  workspaceStorageKey,
} from '#renderer/scope'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { openPageOn } from '#tests/support/page-on-server'
import { type TestCloud, startTestCloud } from '#tools/local-cloud/testing'
import { createGenerationClient } from './generation-client.ts'
import type { ImageRequest } from './generation-requests.ts'
import { saveGenerationOutput } from './save-result.ts'

let cloud: TestCloud
let runtime: Awaited<ReturnType<typeof startTestRuntime>>
let passing: (request: Request) => unknown
let sent: string[]
/** What the main process's questions about jobs wait for. */
let questionGate: Promise<void> | undefined
/** What happens before the cloud's reply to an order arrives. */
let overtake: (() => Promise<unknown>) | undefined

beforeAll(async () => {
  vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
  cloud = await startTestCloud()
  const send = fetch
  const requestFetch: typeof fetch = async (url, init) => {
    if (String(url).includes('/api/imagine/generation/')) await questionGate
    const reply = await send(url, init)
    if (String(url).endsWith('/desktop/generate')) await overtake?.()
    return reply
  }
  runtime = await startTestRuntime({ origin: cloud.origin, requestFetch })
  openPageOn(runtime, request => {
    sent.push(`${request.method} ${new URL(request.url).pathname.replace(/[\da-f-]{36}/, 'ID')}`)
    return passing(request)
  })
  installWorkspaceRequestHeaders()
})
afterAll(async () => {
  vi.unstubAllGlobals()
  await runtime?.stop()
  await cloud?.stop()
})
beforeEach(async () => {
  passing = () => {}
  questionGate = overtake = undefined
  sent = []
  email = `${crypto.randomUUID()}@example.com`
  await signIn(email)
  setWorkspaceSession(email, '', 'default')
})

let email: string
const signIn = (email: string) =>
  fetch('/api/imagine/email/verify-code', { method: 'POST', body: JSON.stringify({ email, code: '123456' }) })

const files = () => createWorkspaceFileClient(() => workspaceStorageKey(getWorkspaceScope().owner))
const open = () => createGenerationClient(files)
async function balance() {
  const { session } = await (await fetch('/api/imagine/session?fresh=1')).json()
  return session.user.points as number
}

/** An order as a node makes it: it keeps the job's id and what it was told. */
function node(changes: Partial<ImageRequest> = {}) {
  const kept = { ids: [] as [string, boolean][], statuses: [] as string[] }
  const request: ImageRequest = {
    providerId: 'quorvex',
    modelId: 'gpt-image-2',
    prompt: '雪地里的狐狸',
    size: '256x256',
    outputDirectory: `assets/${crypto.randomUUID()}`,
    onTask: (id, adopted) => void kept.ids.push([id, adopted]),
    onStatus: status => void (kept.statuses.at(-1) === status || kept.statuses.push(status)),
    ...changes,
  }
  return Object.assign(kept, { request })
}

test('a page that reloads while a picture is made finds it, once and paid once', async () => {
  const { request, ids } = node({ prompt: '!slow 1\n山' })
  const { points, quote } = await open().estimateImage(request)
  const before = await balance()
  const reload = new AbortController()
  const first = open().generateImage(
    { ...request, expectedQuote: quote, shouldCancel: () => false },
    reload.signal,
  )
  await expect.poll(() => ids.length).toBe(2)
  reload.abort(new Error('reload'))
  await expect(first).rejects.toThrow('reload')

  const [id] = ids[0]!
  expect(ids).toEqual([
    [id, false],
    [id, false],
  ])
  expect(await open().findImageTask(request.outputDirectory!)).toBe(id)
  const announced = vi.fn()
  window.addEventListener('quorvex:points', ({ detail }: Event & { detail?: unknown }) => announced(detail))
  const next = node()
  const [picture] = await open().resumeImage(id, next.request)
  expect(next.statuses).toEqual(expect.arrayContaining(['running', 'saving']))
  expect(picture).toMatchObject({ mimeType: 'image/png', mediaType: 'image' })
  expect((await files().read(picture!.path)).size).toBeGreaterThan(1000)
  expect(await balance()).toBe(before - points!)
  expect(sent.filter(request => request === 'POST /api/imagine/generate')).toHaveLength(1)
  expect(sent.filter(request => request.endsWith('/cancel'))).toEqual([])
})

test('an order whose reply is lost is still the same order', async () => {
  const { request, ids } = node()
  passing = async sending => {
    if (!sending.url.endsWith('/generate')) return
    passing = () => {}
    await fetch(sending.url, { method: 'POST', body: await sending.text() })
    throw new TypeError('Failed to fetch')
  }
  await expect(open().generateImage(request)).rejects.toThrow('Failed to fetch')
  expect(await open().resumeImage(ids[0]![0], request)).toHaveLength(1)
  for (const fault of ['!lost', '!uncertain']) {
    const unsure = node({ prompt: `${fault}\n山` })
    const answered = Promise.withResolvers<void>()
    questionGate = answered.promise
    const pictures = open().generateImage(unsure.request)
    await expect.poll(() => unsure.statuses).toEqual(['confirming'])
    answered.resolve()
    expect(await pictures).toHaveLength(1)
  }
})

test('an order that a change of account overtakes isn’t refused: its owner finds the result', async () => {
  const { request, ids, statuses } = node()
  overtake = () => signIn('bob@example.com')
  await expect(open().generateImage(request)).rejects.toThrow('账号已切换')
  expect(statuses).not.toContain('failed')
  await signIn(email)
  expect(await open().resumeImage(ids[0]![0], request)).toHaveLength(1)
})

test.each([
  ['queued', '!wait 20'],
  ['confirming', '!uncertain\n!wait 20'],
])('a stop by the user while it is %s cancels the job and says what it cost', async (phase, lines) => {
  const { request, statuses } = node({ prompt: `${lines}\n山` })
  const stop = new AbortController()
  const picture = open().generateImage(request, stop.signal)
  await expect.poll(() => statuses).toContain(phase)
  stop.abort()
  await expect(picture).rejects.toMatchObject({
    name: 'AbortError',
    generationCancelled: true,
    message: '生成已取消 · 本次未扣积分，预扣积分已退还。',
  })
  expect(statuses.at(-1)).toBe('cancelled')
})

test('a stop that comes with the answer to the order cancels it as well', async () => {
  const stop = new AbortController()
  const { request, ids } = node({ prompt: '!wait 20\n山' })
  const keep = request.onTask!
  request.onTask = (id, adopted) => {
    if (ids.length) stop.abort()
    stop.signal.throwIfAborted() // as a canvas does, which writes nothing for what was stopped
    return keep(id, adopted)
  }
  await expect(open().generateImage(request, stop.signal)).rejects.toMatchObject({
    generationCancelled: true,
  })
})

test('a stop that nobody confirms leaves the job to be resumed', async () => {
  const { request, ids } = node({ prompt: '!slow 1\n山' })
  const stop = new AbortController()
  const picture = open().generateImage(request, stop.signal)
  await expect.poll(() => ids.length).toBe(2)
  passing = ({ url }) => url.includes('/cancel') && Response.json({ error: 'x' }, { status: 500 })
  stop.abort()
  await expect(picture).rejects.toMatchObject({ generationPending: true, requestId: ids[0]![0] })
  expect(await open().resumeImage(ids[0]![0], request)).toHaveLength(1)
})

test('a refused order leaves nothing behind', async () => {
  const { request, statuses } = node()
  request.expectedQuote = (await open().estimateImage(request)).quote
  await cloud.control('reprice')
  await expect(open().generateImage(request)).rejects.toMatchObject({ status: 409 })
  expect(statuses).toEqual(['failed'])
  const failing = node({ prompt: '!fail\n山' })
  const failed = await open()
    .generateImage(failing.request)
    .catch(error => error)
  expect(failed).toMatchObject({ requestId: failing.ids[0]![0], message: expect.stringMatching(/./) })
  const unsaved = node({ onTask: () => Promise.reject(new Error('not saved')) })
  sent = []
  await expect(open().generateImage(unsaved.request)).rejects.toThrow('not saved')
  expect(sent).not.toContain('POST /api/imagine/generate')
})

test('project files are references by name, and a clip is made of them', async () => {
  const [picture] = await open().generateImage(node().request)
  const { revision } = await files().stat(picture!.path)
  const { request } = node({ images: [{ path: picture!.path, mimeType: 'image/png' }] })
  let order: { referenceFiles?: unknown; mode?: string; images?: string[] } = {}
  passing = async sending => {
    if (/\/(generate|video)$/.test(sending.url)) order = await sending.clone().json()
  }
  await open().generateImage(request)
  expect(order.referenceFiles).toMatchObject([{ path: picture!.path, revision }])

  const [clip] = await open().generateVideo({
    ...request,
    modelId: 'seedance-2.0',
    mode: ['imageReference:9'],
    duration: 5,
    resolution: '480p',
    ratio: '16:9',
    images: [{ path: picture!.path }],
  })
  expect(order).toMatchObject({ mode: 'image', images: [expect.stringMatching(/^http/)] })
  expect(clip).toMatchObject({ mediaType: 'video', mimeType: 'video/mp4' })
  expect((await files().stat(clip!.path)).size).toBeGreaterThan(1000)
})

test('a result that the main process hasn’t saved is saved by the page, once', async () => {
  const [picture] = await open().generateImage(node().request)
  const result = { url: files().url(picture!.path), mime: 'image/png', folder: 'found/' }
  passing = async sending => {
    if (sending.method !== 'PUT') return
    passing = () => {}
    await fetch(sending.url, { method: 'PUT', body: await sending.blob() })
    throw new TypeError('Failed to fetch')
  }
  const path = await saveGenerationOutput(files(), result)
  const saved = (await files().list()).entries.filter(entry => entry.path.startsWith('found/'))
  expect(saved.map(entry => entry.path)).toEqual([path])
  expect(saved[0]!.size).toBe((await files().stat(picture!.path)).size)
  passing = ({ method }) => method === 'PUT' && Response.json({ error: 'disk full' }, { status: 507 })
  await expect(saveGenerationOutput(files(), result)).rejects.toThrow('素材未能保存到画布')
})

test('a picture that arrives after a change of project stays with its own', async () => {
  const { request, ids } = node({ prompt: '!slow 1\n山' })
  const client = open()
  const picture = client.generateImage(request)
  await expect.poll(() => ids.length).toBe(2)
  setWorkspaceProject('film')
  await expect(picture).rejects.toMatchObject({ scopeChanged: true })
  await expect(client.getMediaModels()).rejects.toMatchObject({ scopeChanged: true })
  setWorkspaceProject('default')
  expect(await open().resumeImage(ids[0]![0], request)).toHaveLength(1)
})
