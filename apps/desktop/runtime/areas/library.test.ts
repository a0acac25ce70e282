/*
 * Runs the library routes of one runtime against a local test cloud; both start once and serve all
 * the tests. A test steers the answers either through cloud.control or by setting passing, which
 * can answer a request before it reaches the network. Passing and the simulated outage are reset
 * before each test, but stored files are not. The tests that expect an empty project therefore
 * have to run before the last one, which stores videos.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { makeMedia } from '#media-core/testing/media'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { startTestCloud, type TestCloud } from '#tools/local-cloud/testing'

const CLIP = '/api/library/videos/1900000000000001000/1'

let cloud: TestCloud
let runtime: Awaited<ReturnType<typeof startTestRuntime>>
/** Answers in the cloud's place. */
let passing: (url: URL) => Response | undefined

beforeAll(async () => {
  vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
  cloud = await startTestCloud()
  // The variable is looked up at each request, so a test can exchange it while the runtime is
  // running. It is still unset while the runtime starts, hence the optional call; undefined lets
  // the request go on to the real fetch.
  const requestFetch = async (url: URL, init: RequestInit) => passing?.(url) ?? fetch(url, init)
  runtime = await startTestRuntime({ origin: cloud.origin, requestFetch })
})
afterAll(async () => {
  // If beforeAll fails, either of the two may be unset, and this hook still runs.
  await runtime?.stop()
  await cloud?.stop()
})
beforeEach(async () => {
  passing = () => undefined
  // Without a text the call ends an outage that an earlier test may have left behind.
  await cloud.control('libraryDown')
})

const feed = (query: string) => runtime.ask('GET', `/api/library/items?${query}`)
const importVideo = (...sources: unknown[]) =>
  runtime.ask('POST', '/api/library/import-video?project=default', { sources })
const storedPaths = async () =>
  (await runtime.ask('GET', '/api/imagine/workspace/files')).body.entries.map(
    ({ path }: { path: string }) => path,
  )

test('the feed joins both sources, shaped for display, and lives on what is left of them', async () => {
  // The page lies across the seam between the sources: offset 27 is the last of 28 archive videos,
  // offset 28 the first of the 4 others, which makes 32. Those 4 are what remains below when the
  // archive is down.
  const { body } = await feed('media=video&offset=27&limit=2&fresh=1')
  expect(body).toMatchObject({ total: 32, partial: false, media: 'video', source: 'all' })
  expect(body.items).toMatchObject([
    { source: 'archive' },
    { tweet_id: 'showcase:first-snow', prompt_text: '红狐狸走过初雪的森林', playback: { adaptive: {} } },
  ])
  const credited = (await feed('media=image&q=greenhouse+snow')).body.items[0]
  expect(credited.prompt_text).toBe('A glass greenhouse on a morning after snow, cinematic light')
  expect(credited).not.toHaveProperty('author')
  const posts = await runtime.ask('GET', '/api/prompts?ids=1900000000000000001&limit=1')
  expect(posts.body.items[0].translations['zh-Hans']).toContain('红狐狸')

  await cloud.control('libraryDown', { text: 'archive showcase' })
  expect((await feed('media=video&limit=1&fresh=1')).body).toMatchObject({ total: 4, partial: true })
  expect((await feed('media=video&source=archive')).status).toBe(503)

  await cloud.control('libraryDown')
  // The cloud is busy for one answer only. The second, complete feed shows that a partial one is
  // not kept for later requests.
  await cloud.control('libraryBusy', { text: '1' })
  expect((await feed('media=image')).body.partial).toBe(true)
  expect((await feed('media=image')).body.partial).toBe(false)
})

test('a first page finds a new release at once', async () => {
  const release = async () => (await runtime.ask('GET', '/api/library/catalog')).body.showcase_version
  const before = await release()
  await cloud.control('release')
  await feed('media=image')
  // Without fresh=1 the known version stays in use, although the cloud has already moved on.
  expect(await release()).toBe(before)
  await feed('media=image&fresh=1')
  expect(await release()).not.toBe(before)
})

test('files stream in ranges, and only a success may be kept', async () => {
  // Both ends of a range count, so this asks for four bytes. In an MP4 file they hold the type of
  // the first box, which is ftyp.
  const part = await runtime.request(CLIP, { headers: { range: 'bytes=4-7' } })
  expect([part.status, await part.text()]).toEqual([206, 'ftyp'])
  expect((await runtime.request(CLIP, { method: 'HEAD' })).headers.get('content-type')).toBe('video/mp4')

  const answer = async (path: string) => {
    const { status, headers, body } = await runtime.request(path)
    // Only status and headers matter here, so the body is dropped without being read.
    await body?.cancel()
    return `${status} ${headers.get('cache-control') === 'no-store' ? 'not kept' : 'kept'}`
  }
  // The session file is the exception among the successes: it arrives with 200 and still must not
  // be kept. The addresses with 400 are malformed or not offered, those with 404 are well formed
  // but lead to nothing.
  const expected = {
    '/images/1900000000000000000/image_1.jpg': '200 kept',
    '/images/1900000000000000025/image_1.jpg': '404 not kept',
    '/_kvt/sessions/3f2b8c1e-5d47-4a9b-8e61-7c0d9a4b2f15.json': '200 not kept',
    '/showcase/..%2Fapi%2Fprompts': '400 not kept',
    '/landing/other.html': '400 not kept',
    '/api/library/videos/123456789/1': '400 not kept',
    '/api/library/videos/1900000000000001000/2': '404 not kept',
  }
  for (const [path, told] of Object.entries(expected)) expect(await answer(path), path).toBe(told)
})

test("a video without a copy comes from the social network's own host, and from no other", async () => {
  const statusWith = async (id: string, url: string) => {
    // The lookup names the given address as the video's source, and every other request receives a
    // film. A 404 can therefore only mean that the address was refused, not that the film was
    // missing.
    passing = ({ pathname }) =>
      pathname === '/api/prompts'
        ? Response.json({ items: [{ tweet_id: id, videos: [{ index: 1, url }] }] })
        : new Response('film', { headers: { 'content-type': 'video/mp4' } })
    return (await runtime.request(`/api/library/videos/${id}/1`, { method: 'HEAD' })).status
  }
  expect(await statusWith('1000000001', 'https://video.twimg.com/a.mp4')).toBe(200)
  // This host merely begins with the permitted name; the next has the right name but another port.
  expect(await statusWith('1000000002', 'https://video.twimg.com.example.com/a.mp4')).toBe(404)
  expect(await statusWith('1000000003', 'https://video.twimg.com:8443/a.mp4')).toBe(404)
})

test('the image proxy reaches nothing private', async () => {
  // The cloud does serve this image, as the test of the files shows, so the refusal is due to its
  // address.
  const own = `${cloud.origin}/images/1900000000000000000/image_1.jpg`
  for (const url of [own, 'http://169.254.169.254/a.png', 'file:///etc/passwd', ''])
    expect((await runtime.request(`/api/imagine/image?${new URLSearchParams({ url })}`)).status).toBeOneOf([
      400, 403, 422,
    ])
})

test('what is no video of the library leaves nothing in the project', async () => {
  // CLIP alone can be imported, as the last test shows, so the five copies fail by their number.
  const refused = [
    [],
    Array(5).fill(CLIP),
    ['//a/showcase/a.mp4'],
    ['/showcase/a b.mp4'],
    ['/showcase/../a.mp4'],
    [7],
  ]
  for (const sources of refused) expect((await importVideo(...sources)).status, `${sources}`).toBe(422)
  expect((await importVideo('/showcase/films/none.mp4')).status).toBe(502)
  // The name ends in .mp4 but the content is a web page, so the import has to judge by the bytes.
  passing = () => new Response('<html>')
  expect((await importVideo('/showcase/page.mp4')).status).toBe(422)
  expect(await storedPaths()).toEqual([])
})

test('a video whose import is cancelled halfway is neither downloaded further nor stored', async () => {
  const begun = Promise.withResolvers<void>()
  const ended = Promise.withResolvers<void>()
  // This reply sends 1000 bytes and never ends. The first piece fills the stream's queue, so pull
  // is called only once somebody has taken it, which proves that the download has begun.
  const half = new ReadableStream({
    start: reply => reply.enqueue(new Uint8Array(1000)),
    pull: () => begun.resolve(),
    cancel: () => ended.resolve(),
  })
  passing = () => new Response(half)
  const leaving = new AbortController()
  const importing = runtime.request('/api/library/import-video?project=default', {
    method: 'POST',
    headers: { origin: runtime.address, 'x-quorvex-workspace': '1' },
    body: JSON.stringify({ sources: ['/showcase/half.mp4'] }),
    signal: leaving.signal,
  })
  await begun.promise
  leaving.abort()
  await expect(importing).rejects.toThrow('aborted')
  // The client's own error says nothing about the runtime. This promise resolves only when the
  // runtime gives up the stream, and otherwise the test runs into its time limit.
  await ended.promise
  expect(await storedPaths()).toEqual([])
})

test('a video is stored once, from the first source that has it, with its size as it is shown', async () => {
  // The two imports run at the same time, and the first reaches CLIP only after a source that does
  // not exist. Equal answers and a single stored path show that both end in the same file.
  const [first, second] = await Promise.all([
    importVideo('/showcase/films/none.mp4', CLIP),
    importVideo(CLIP),
  ])
  expect(first.body).toMatchObject({ mimeType: 'video/mp4', width: 640, height: 360 })
  expect(second).toEqual(first)
  expect(await storedPaths()).toEqual([first.body.path])

  const film = readFileSync(makeMedia(join(runtime.directory, 'phone.mov'), 'testsrc2=s=64x48:d=1'))
  // a quarter turn in the track's matrix: versions of ffmpeg ask for that in different ways
  const matrix = film.indexOf('tkhd') + 44
  // The matrix holds fixed-point numbers with 16 bits after the point, so 1 is written as 65536.
  // Its start lies 44 bytes after the tag's: 4 for the tag, 40 for the fields of a version 0
  // header. The five values swap the axes, and a picture of 64 by 48 is shown as 48 by 64.
  for (const [index, value] of [0, 1, 0, -1, 0].entries()) film.writeInt32BE(value << 16, matrix + 4 * index)
  passing = () => new Response(film)
  const { body } = await importVideo('/showcase/phone.mp4')
  // The source was called phone.mp4; type and extension follow the content instead.
  expect(body).toMatchObject({
    mimeType: 'video/quicktime',
    width: 48,
    height: 64,
    path: expect.stringMatching(/\.mov$/),
  })
})
