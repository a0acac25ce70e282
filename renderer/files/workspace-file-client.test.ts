/*
 * Runs the workspace file client against a live test runtime, in a page opened on that server. The
 * page's requests pass through one hook, which logs them in `sent` and lets `answer` reply
 * instead; without an answer they go on to the runtime. What another window does goes to the
 * runtime directly, so the page learns of it only by a refusal or a later read. The session,
 * `answer` and `sent` are reset before each test, but files written by earlier tests aren't
 * cleared.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { CanvasDocument } from '#creative-core/canvas-document'
import { installWorkspaceRequestHeaders } from '#renderer/requests'
import { setWorkspaceProject, setWorkspaceSession, workspaceStorageKey } from '#renderer/scope'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { openPageOn } from '#tests/support/page-on-server'
import { createScopedWorkspaceFileClient, createWorkspaceFileClient } from './workspace-file-client.ts'

let runtime: Awaited<ReturnType<typeof startTestRuntime>>
/**
 * `undefined` as the result lets the request go on to the runtime; a response or a promise of one
 * takes the runtime's place.
 */
let answer: ((request: Request) => Response | Promise<Response> | undefined) | undefined
const sent: string[] = []

beforeAll(async () => {
  runtime = await startTestRuntime()
  openPageOn(runtime, request => {
    sent.push(`${request.method} ${new URL(request.url).search}`)
    return answer?.(request)
  })
  installWorkspaceRequestHeaders()
})
afterAll(async () => {
  vi.unstubAllGlobals()
  await runtime.stop()
})
beforeEach(() => {
  setWorkspaceSession('user:local', '', 'default')
  answer = undefined
  // Emptied in place, as the hook keeps pushing to this same array.
  sent.length = 0
})

/**
 * A new client at each call: what one has learned must show in the next, so revisions can't live
 * in the client alone.
 */
const open = () => createWorkspaceFileClient(workspaceStorageKey('user:local'))

/** As another window does it. */
async function changeElsewhere(change: object) {
  // Goes round the page's hook: it isn't in `sent`, `answer` can't catch it, and the page's known
  // revisions stay as they were.
  const reply = await runtime.request('/api/imagine/workspace/files', {
    method: 'POST',
    headers: { origin: runtime.address },
    body: JSON.stringify(change),
  })
  expect(reply.status).toBe(200)
}
const writeElsewhere = (path: string, content: string, revision: string | null) =>
  changeElsewhere({ operation: 'write', path, content, encoding: 'text', revision })

test('what others write is neither overwritten nor missed', async () => {
  const changed = vi.fn()
  const { revision } = await open().write('a/notes.md', 'mine')
  const stop = open().watchUrl('a/notes.md', changed)
  expect(open().url('a/notes.md')).toBe(
    `/api/imagine/workspace/files?owner=user%3Alocal&path=a%2Fnotes.md&v=${revision}`,
  )
  await writeElsewhere('a/notes.md', 'theirs', revision)
  // The page still knows only the revision of 'mine', so its write is refused and 'theirs' stays.
  await expect(open().write('a/notes.md', 'mine again')).rejects.toMatchObject({
    status: 409,
    code: 'EEXIST',
    response: { status: 409, data: { data: { code: 'EEXIST' } } },
  })
  // The refusal alone tells the watcher nothing; the read below does.
  expect(changed).not.toHaveBeenCalled()

  // The limit cuts 'theirs' to three characters, yet even a cut read brings the new revision, and
  // with it one call and another URL.
  expect(await open().readText('a/notes.md', 3)).toBe('the')
  expect(changed).toHaveBeenCalledTimes(1)
  expect(open().url('a/notes.md')).not.toContain(revision)
  stop()
  // Both start at once. The third has to wait for the second's revision: sent with the same one,
  // it would be refused as a conflict.
  const writes = ['second', 'third'].map(text => open().write('a/notes.md', text))
  await Promise.all(writes)
  expect(await open().readText('a/notes.md')).toBe('third')
  expect(changed).toHaveBeenCalledTimes(1)
})

test('a list that was on its way doesn’t undo what this page has written since', async () => {
  await open().write('busy.txt', 'one')
  // Kept as text while 'one' is current, to be handed out later as a late reply.
  const old = await (await fetch('/api/imagine/workspace/files')).text()
  const held = Promise.withResolvers<Response>()
  // Catches a single request: it clears itself first, so the write below reaches the runtime while
  // the list is held.
  answer = () => {
    answer = undefined
    return held.promise
  }
  const list = open().list()
  // The list has to reach the hook before the write starts, or the write would get the held reply.
  await expect.poll(() => answer).toBeUndefined()
  const { revision } = await open().write('busy.txt', 'two')
  held.resolve(new Response(old))
  await list
  // The late list still names the revision of 'one'. Had it won, this URL would be old and the
  // next write refused.
  expect(open().url('busy.txt')).toContain(revision)
  await open().write('busy.txt', 'three')
})

test('a file can be empty, and a missing one says so', async () => {
  await open().write('empty.txt', '', true)
  expect(await open().readText('empty.txt', 100)).toBe('')
  await expect(open().stat('none.txt')).rejects.toMatchObject({
    message: '素材不可读取：none.txt',
    code: 'ENOENT',
  })
  // Exclusive means that the path must be free, and an empty file takes it as well.
  await expect(open().write('empty.txt', 'x', true)).rejects.toMatchObject({ code: 'EEXIST' })
})

test('a file has the name that the user gave it, wherever it is shown', async () => {
  const path = 'assets/0b1f8c52-7c0a-4c0e-9f5e-5b8f1f0a7d11.png'
  const picture = new File(['picture'], '照片 1.PNG', { type: 'image/png' })
  // A `File` is uploaded by PUT and brings its own name along, which a string can't.
  const { revision, nameRevision = '' } = await open().write(path, picture)
  expect(open().fileName(path)).toBe('照片 1.png')
  const renamed = vi.fn()
  open().watchName(path, renamed)
  // The new name is given without an extension and comes back as '海报.png'.
  await open().renameDisplayName(path, '海报', { revision, nameRevision })
  expect(renamed).toHaveBeenCalledTimes(1)
  expect((await open().list()).entries.find(entry => entry.path === path)).toMatchObject({
    name: '海报.png',
    type: 'file',
  })
  // Size 7 is the seven bytes of 'picture'.
  expect(await open().stat(path)).toMatchObject({ displayName: '海报.png', size: 7, mime: 'image/png' })
})

test('two windows draw on one canvas', async () => {
  const node = (id: string) => ({ id, position: { x: 0, y: 0 }, data: {} })
  const canvas = (...ids: string[]): CanvasDocument => ({
    quorvexCanvas: true,
    schemaVersion: 1,
    nodes: ids.map(node),
    edges: [],
    viewport: { x: 0, y: 0, zoom: 1 },
  })
  await open().writeJson('film.json', canvas('a'), true)
  const { canvas: base, revision } = (await open().readSnapshot('film.json'))!
  // Asked with the revision it already has, a snapshot is null: there is nothing newer to show.
  expect(await open().readSnapshot('film.json', revision)).toBeNull()
  // The other window starts from the same base and adds `b`, so the revision held here is old by
  // the time of the save below.
  await changeElsewhere({
    operation: 'saveCanvas',
    path: 'film.json',
    project: 'default',
    base,
    canvas: canvas('a', 'b'),
    revision,
  })
  // An old revision is no conflict here, because the base goes along: from `a`, one side added `b`
  // and the other `c`, which makes `a`, `b`, `c`.
  const saved = await open().saveCanvas('film.json', canvas('a', 'c'), base, revision)
  expect(saved.merged).toBe(true)
  expect(saved.canvas.nodes.map(({ id }) => id).sort()).toEqual(['a', 'b', 'c'])
  // The reply's revision is that of the merged canvas, so the page needn't read it again.
  expect(await open().readSnapshot('film.json', saved.revision)).toBeNull()
})

test('folders are moved, copied and removed as the user saw them', async () => {
  const files = open()
  await files.mkdir('shots')
  await files.write('shots/1.txt', 'one')
  // Taken before the other window adds `2.txt`. Passed to `rename`, it makes the move fail, as the
  // folder holds more than the user saw; without it the whole folder goes.
  const seen = (await files.list()).entries.filter(({ path }) => path.startsWith('shots'))
  await writeElsewhere('shots/2.txt', 'two', null)
  await expect(files.rename('shots', 'scenes', undefined, seen)).rejects.toMatchObject({ status: 409 })
  await files.rename('shots', 'scenes')
  // Known revisions move along with the files: the old path forgets its own and the new one has it
  // without another read.
  expect(files.url('shots/1.txt')).not.toContain('&v=')
  expect(files.url('scenes/1.txt')).toContain('&v=')
  await files.copy('scenes', 'copies/scenes')
  const { revision } = await files.stat('scenes/2.txt')
  await files.copyBatch([{ path: 'scenes/2.txt', target: 'copies/2.txt', revision }])
  // With `false` a folder that still holds files is refused; by default its contents go too.
  await expect(files.remove('scenes', false)).rejects.toMatchObject({ status: 409 })
  await files.remove('scenes')
  await expect(files.remove('scenes')).rejects.toMatchObject({ message: '文件不存在' })
  const left = (await files.list()).entries.map(({ path }) => path).filter(path => /scenes|copies/.test(path))
  // 'copies' would pass the filter but isn't listed: it came about only as the parent of a target,
  // while 'copies/scenes' is the copy of a folder made by `mkdir`.
  expect(left.sort()).toEqual(['copies/2.txt', 'copies/scenes', 'copies/scenes/1.txt', 'copies/scenes/2.txt'])
})

test('a write that gets no answer holds up those behind it only for a while', async () => {
  const limit = new AbortController()
  // Only the first time limit is replaced, so the test decides when it runs out and needn't wait
  // for it.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit.signal)
  // Never answers, but fails on abort as a real fetch does; otherwise the first write would hang
  // for good.
  answer = ({ signal }) =>
    new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
  const unanswered = open().write('unanswered.txt', 'one')
  const next = open().write('next.txt', 'two')
  await expect.poll(() => sent).toHaveLength(1)
  // Cleared before the abort, or the second write would be left without an answer as well.
  answer = undefined
  limit.abort(new Error('Too late'))
  await expect(unanswered).rejects.toThrow('Too late')
  await next
  expect(await open().readText('next.txt')).toBe('two')
})

test('a change that waits for its turn never reaches the next project', async () => {
  const files = open()
  // Returns nothing, so the first write still reaches the runtime; the project has changed by the
  // time the second gets its turn.
  answer = () => void setWorkspaceProject('film') // while the first one is on its way
  const writes = [files.write('late-1.txt', 'x'), files.write('late-2.txt', 'x')]
  await expect(writes[1]).rejects.toMatchObject({ scopeChanged: true }) // which nobody is told of
  await expect(files.readText('late-1.txt')).rejects.toThrow('工作区项目已切换')
  await expect(open().write('late-3.txt', 'x')).rejects.toMatchObject({ scopeChanged: true })
  // Only 'late-1.txt' went out. The queued write, the read and the new write were all refused
  // before a request was made.
  expect(sent).toHaveLength(1)
  answer = undefined
  setWorkspaceProject('default')
  // What was sent before the switch still counts as done.
  await writes[0]
  await expect(open().stat('late-1.txt')).resolves.toMatchObject({ size: 1 })
  await expect(open().stat('late-2.txt')).rejects.toMatchObject({ status: 404 })
})

const row = { path: 'a', revision: 'r', mime: 'text/plain', size: 1 }
// Each work is a function, so `canvas` and `removal`, declared below the table, are read only once
// the tests run.
test.each<[string, () => Promise<unknown>, BodyInit]>([
  ['a write without a revision', () => open().write('a', 'x'), '{}'],
  ['a text', () => open().write('a', 'x'), 'done'],
  ['a removal that left something', () => open().removeCanvas('a', removal), '{"revision":"r"}'],
  [
    'a canvas without nodes',
    () => open().saveCanvas('a', canvas, canvas, null),
    '{"revision":"r","canvas":{}}',
  ],
  ['a file without its revision', () => open().read('a'), 'text'],
  ['a file listed twice', () => open().list(), JSON.stringify({ entries: [row, row] })],
  ['a file of no size', () => open().list(), JSON.stringify({ entries: [{ ...row, size: -1 }] })],
  ['a list without its digest', () => open().list(), JSON.stringify({ entries: [] })],
])('%s proves nothing', async (_, work, reply) => {
  // The reply has status 200, so the body alone must give it away; the 502 is the client's own
  // verdict.
  answer = () => new Response(reply)
  await expect(work()).rejects.toMatchObject({ status: 502, message: '文件操作结果尚未确认' })
  // An unconfirmed reply may not leave a revision behind, on which later URLs and writes would
  // build.
  expect(open().url('a')).not.toContain('&v=')
})
const canvas = { quorvexCanvas: true } as CanvasDocument
const removal = { directories: [], filesRevision: '0'.repeat(64), revision: 'r' }

test('nodes reach their own project and never the user’s keys', async () => {
  const files = createScopedWorkspaceFileClient('quorvex:user:local')
  await open().write('own.txt', 'own')
  expect(await files.readText('/api/imagine/workspace/files?owner=user%3Alocal&path=own.txt')).toBe('own')
  // Cleared so that the empty list at the end proves that the refused calls sent nothing.
  sent.length = 0
  const foreign = '/api/imagine/workspace/files?project=film&path=own.txt'
  // Refused with 403 are another project's address, the settings in whatever case they are
  // spelled, their whole folder, and a single such path within a batch.
  for (const work of [
    () => files.read(foreign),
    () => files.stat('Settings/Providers.json'),
    () => files.rename('settings', 'open'),
    () => files.copyBatch([{ path: 'settings/providers.json', target: 'a', revision: 'r' }]),
  ])
    await expect(work()).rejects.toMatchObject({ status: 403 })
  // An address can't stand in for a path when writing or copying, and even the unscoped client
  // reads none from another host.
  for (const work of [
    () => files.write('http:api/imagine/workspace/files?path=own.txt', 'changed'),
    () => files.copy('own.txt', './api/imagine/workspace/files?path=copy.txt'),
    () => open().readText('http://other.example/a', 100),
  ])
    await expect(work()).rejects.toMatchObject({ status: 422 })
  // `url` returns no promise, so it throws at once instead of rejecting.
  expect(() => files.url(foreign)).toThrow('不能访问其他账号或项目的文件')
  expect(sent).toEqual([])
  await expect(files.read('/api/imagine/workspace/projects')).rejects.toThrow('素材读取失败')
})
