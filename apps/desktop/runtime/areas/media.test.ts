/*
 * Drives the ffmpeg route over HTTP, from the posted request to the event stream or JSON refusal
 * that comes back. Before each test a new runtime starts and a one-second clip is stored in its
 * workspace as a.mp4, through a file service that an extra area hands out. The tests then compare
 * the reply with what is left behind, in the stored files and in the list of running processes.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { FfmpegCallRecord, FfmpegStreamEvent } from '#contracts/media/ffmpeg'
import { makeMedia, processesWith } from '#media-core/testing/media'
import { areas } from '#runtime/areas'
import type { RuntimeServices } from '#runtime/services'
import { startTestRuntime } from '#runtime/start-test-runtime'

let runtime: Awaited<ReturnType<typeof startTestRuntime>>
let files: RuntimeServices['files']

beforeEach(async () => {
  // Areas are built from the runtime's services, so this extra one serves no routes and just
  // passes the file store out. It must have run before the upsert below, which uses files.
  const lend = (services: RuntimeServices) => {
    files = services.files
    return {}
  }
  runtime = await startTestRuntime({}, [...areas, lend])
  const clip = makeMedia(join(runtime.webRoot, 'a.mp4'), 'testsrc=s=64x48:d=1:r=10')
  await files.upsert('a.mp4', 'video/mp4', readFileSync(clip))
})
afterEach(() => runtime.stop())

const call = (method: string, ...args: unknown[]): FfmpegCallRecord => ({ method, args })

function execute(body: object, { signal }: { signal?: AbortSignal } = {}) {
  // The body is spread last, so a test can replace the id or the directory. A new id by default
  // keeps parallel runs from being refused as duplicates.
  const request = { requestId: crypto.randomUUID(), directory: 'quorvex:user:local', ...body }
  return runtime.request('/api/ffmpeg/execute', {
    method: 'POST',
    headers: { origin: runtime.address, 'x-quorvex-workspace': '1' },
    body: JSON.stringify(request),
    signal,
  })
}

async function eventsOf(reply: Response) {
  // Keep-alive lines start with a colon and drop out here. The text resolves when the stream
  // closes, so an endless run must be cancelled first.
  const lines = (await reply.text()).split('\n\n').filter(line => line.startsWith('data: '))
  return lines.map(line => JSON.parse(line.slice(6)) as FfmpegStreamEvent)
}

/** Runs until it is cancelled. */
const endless = {
  calls: [call('input', 'a.mp4'), call('inputOptions', ['-stream_loop', '-1']), call('native')],
  operation: call('save', 'endless.mp4'),
}

test('streams a run to its end and its failure as an event', async () => {
  const reply = await execute({ calls: [call('input', 'a.mp4')], operation: call('save', 'b.webp') })
  expect(reply.headers.get('content-type')).toBe('text/event-stream; charset=utf-8')
  const events = await eventsOf(reply)
  expect(events.at(-2)).toEqual({ event: 'filenames', args: [['b.webp']] })
  expect(await files.stat('b.webp')).toMatchObject({ mime: 'image/webp' })

  const missing = await eventsOf(await execute({ calls: [call('input', 'no.mp4')] }))
  expect(missing).toEqual([
    { event: 'error', args: [{ name: 'StatusError', message: expect.stringContaining('no.mp4') }] },
  ])
})

test.each([
  [422, 'FFmpeg 请求标识无效', { requestId: 'short12' }],
  [422, 'FFmpeg 工作区无效', { directory: '' }],
  [403, '工作区不属于当前账号', { directory: 'quorvex:user:other' }],
  [403, '工作区不属于当前账号', { directory: 'quorvex:user:local:film' }],
  [413, 'FFmpeg 调用条数超过上限', { calls: Array.from({ length: 2049 }, () => call('loop')) }],
  [413, '请求体过大', { calls: [call('map', 'x'.repeat(600_000))] }],
])('answers %i: %s', async (status, message, body) => {
  const reply = await execute(body)
  expect([reply.status, await reply.json()]).toEqual([status, { ok: false, code: status, message }])
})

test('runs three at once, each once, until they are cancelled or their page leaves', async () => {
  const page = new AbortController()
  const requestId = crypto.randomUUID()
  const first = await execute({ ...endless, requestId })
  const others = [await execute(endless, page), await execute(endless, page)]
  // The duplicate id is checked before the number of tasks, so this gives 409 although three runs
  // already fill the limit.
  expect((await execute({ ...endless, requestId })).status).toBe(409)
  expect((await execute(endless)).status).toBe(429)
  await expect.poll(() => processesWith('endless.mp4')).toHaveLength(3)

  const cancelled = await execute({ requestId, operation: call('cancel') })
  expect(await cancelled.json()).toEqual({ code: 200, message: '', data: null })
  expect((await eventsOf(first)).at(-1)).toMatchObject({ event: 'error', args: [{ name: 'AbortError' }] })
  page.abort()
  // Reading an aborted reply may reject, which is expected here and must not fail the test.
  await Promise.allSettled(others.map(reply => reply.text()))
  await expect.poll(() => processesWith('endless.mp4')).toEqual([])
  expect((await files.list()).map(({ path }) => path)).toEqual(['a.mp4'])
})
