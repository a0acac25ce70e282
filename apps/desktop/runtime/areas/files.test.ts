import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeMedia } from '#media-core/testing/media'
import { startTestRuntime } from '#runtime/start-test-runtime'

let runtime: Awaited<ReturnType<typeof startTestRuntime>>
beforeEach(async () => {
  runtime = await startTestRuntime()
})
afterEach(() => runtime.stop())

const FILES = '/api/imagine/workspace/files'
const at = (path: string, more = '') => `${FILES}?path=${encodeURIComponent(path)}${more}`

const ask = (method: string, path: string, body?: unknown) => runtime.ask(method, path, body)
const put = (path: string, body: BodyInit, more = '', headers: Record<string, string> = {}) =>
  runtime.request(at(path, more), {
    method: 'PUT',
    headers: { origin: runtime.address, 'content-type': 'image/png', ...headers },
    body,
  })
const change = (mutation: object) => ask('POST', FILES, mutation)

test('an upload is listed with its names, read in parts and served again only when it has changed', async () => {
  const empty = (await ask('GET', FILES)).body
  expect(empty).toMatchObject({ entries: [], filesRevision: expect.stringMatching(/^[\da-f]{64}$/) })
  expect(Object.values(empty.capabilities)).toEqual(Array(7).fill(true))

  const original = encodeURIComponent('C:\\图\\猫 1.png')
  const uploaded = await put('a/猫.png', '0123456789', '&exclusive=1', { 'x-quor-original-name': original })
  const { revision, sha256 } = await uploaded.json()
  expect(sha256).toMatch(/^[\da-f]{64}$/)
  expect((await ask('GET', FILES)).body.entries).toMatchObject([
    {
      path: 'a/猫.png',
      mime: 'image/png',
      size: 10,
      revision,
      originalName: '猫 1.png',
      sourceKind: 'upload',
    },
  ])

  const head = await runtime.request(at('a/猫.png'), { method: 'HEAD' })
  expect(Object.fromEntries(head.headers)).toMatchObject({
    'content-length': '10',
    'content-type': 'image/png',
    'x-workspace-revision': revision,
    'x-quor-original-name': encodeURIComponent('猫 1.png'),
  })
  const part = await runtime.request(at('a/猫.png'), { headers: { range: 'bytes=2-4' } })
  expect([part.status, await part.text(), part.headers.get('x-workspace-revision')]).toEqual([
    206,
    '234',
    revision,
  ])
  const known = { headers: { 'if-none-match': `"${revision}"` } }
  expect((await runtime.request(at('a/猫.png'), known)).status).toBe(304)

  expect((await put('a/猫.png', 'x', '&exclusive=1')).status).toBe(409)
  expect((await put('a/猫.png', 'x')).status).toBe(409)
  expect((await put('a/猫.png', 'new', `&revision=${revision}`)).status).toBe(200)
  expect(await (await runtime.request(at('a/猫.png'), known)).text()).toBe('new')
  expect((await runtime.request(at('gone.png'), { method: 'HEAD' })).status).toBe(404)
})

test('two pages save one canvas: both keep their work, and neither overwrites the other', async () => {
  const node = (id: string, label = id) => ({ id, position: { x: 0, y: 0 }, data: { label } })
  const base = {
    quorvexCanvas: true,
    nodes: [node('a'), node('b')],
    edges: [],
    viewport: { x: 0, y: 0, zoom: 1 },
  }
  const { body: written } = await change({
    operation: 'write',
    path: 'board.json',
    revision: null,
    content: JSON.stringify(base),
    encoding: 'text',
    mime: 'application/json',
  })
  const save = (nodes: object[]) =>
    change({
      operation: 'saveCanvas',
      path: 'board.json',
      revision: written.revision,
      base,
      canvas: { ...base, nodes },
    })
  const [one, two] = await Promise.all([
    save([node('a', 'one'), node('b')]),
    save([node('a'), node('b', 'two')]),
  ])
  expect([one.status, two.status]).toEqual([200, 200])
  expect([one.body.merged, two.body.merged].sort()).toEqual([false, true])

  const stored = async () => (await ask('GET', at('board.json'))).body.nodes
  expect(await stored()).toEqual([node('a', 'one'), node('b', 'two')])
  expect(await save([node('a', 'three'), node('b')])).toEqual({
    status: 409,
    body: { error: '画布已在其他页面更新，请刷新页面后继续' },
  })
  expect(await stored()).toEqual([node('a', 'one'), node('b', 'two')])
})

test('media are also there as a picture, a copy to play and levels to draw', async () => {
  const sound = ['-f', 'lavfi', '-i', 'sine=d=1', '-shortest']
  const film = makeMedia(join(runtime.webRoot, 'a.mp4'), 'testsrc=s=640x360:d=1:r=10', sound)
  await put('a.mp4', readFileSync(film), '&exclusive=1', { 'content-type': 'video/mp4' })
  const revision = (await ask('GET', FILES)).body.entries[0].revision
  const get = async (more: string) => {
    const { status, headers } = await runtime.request(at('a.mp4', more))
    return [status, headers.get('content-type'), headers.get('x-workspace-revision')]
  }
  expect(await get('&preview=1&previewSize=320')).toEqual([200, 'image/jpeg', revision])
  expect(await get('&playback=1&playbackQuality=source')).toEqual([200, 'video/mp4', revision])
  await put('a.m4a', readFileSync(film), '&exclusive=1', { 'content-type': 'audio/mp4' })
  expect((await ask('GET', at('a.m4a', '&waveform=1'))).body.peaks).toHaveLength(128)
  const silence = at('a.mp4', '&silence=1&thresholdDb=-50')
  expect((await ask('GET', silence)).body).toMatchObject({ revision, thresholdDb: -50, minSilence: 0.4 })
  expect((await ask('GET', at('a.mp4', '&silence=1&thresholdDb=loud'))).status).toBe(422)
})

test('a drawing that was stored without its type is served as one', async () => {
  await put('a.svg', '<svg xmlns="http://www.w3.org/2000/svg"/>', '&exclusive=1', { 'content-type': '' })
  for (const more of ['', '&preview=1'])
    expect((await runtime.request(at('a.svg', more))).headers.get('content-type')).toBe('image/svg+xml')
})

const hostile = ['../x', 'a/../../x', '/etc/passwd', 'a//b', './a', 'a\\b', 'a\0b', '_blobs/x', '.ssh/id', '']
test.each(hostile)('the path %j reaches nothing', async path => {
  expect((await ask('GET', at(path))).status).toBe(422)
  expect((await put(path, 'x', '&exclusive=1')).status).toBe(422)
  const write = { operation: 'write', revision: null, content: 'x', encoding: 'text' }
  expect((await change({ ...write, path })).status).toBe(422)
  await put('a.png', 'x', '&exclusive=1')
  const [{ revision }] = (await ask('GET', FILES)).body.entries
  for (const operation of ['rename', 'copy'])
    expect((await change({ operation, path: 'a.png', target: path, revision })).status).toBe(422)
})
