/*
 * Checks the library over HTTP against one running test cloud: searching the archive, reading part
 * of a clip and playing a film as a stream. The tests share that cloud, which starts before them
 * and stops after them. They follow the paths that earlier answers contain, so lists and files are
 * checked against each other.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { measure } from '#tools/local-cloud/media/ffmpeg'
import { startTestCloud, type TestCloud } from '#tools/local-cloud/testing'

let cloud: TestCloud
beforeAll(async () => void (cloud = await startTestCloud()))
afterAll(() => cloud.stop())

const get = (path: string, headers = {}) => fetch(new URL(path, cloud.origin), { headers })
// eslint-disable-next-line @typescript-eslint/no-explicit-any -- a test reads just what it expects
const read = async (path: string): Promise<any> => (await get(path)).json()

test('the archive is searched by words, tags, tools and ids, page by page', async () => {
  const all = await read('/api/prompts?media=image&limit=10')
  expect(all).toMatchObject({ dataset_ready: true, total: 28, limit: 10 })
  // Of 28 images, 20 are skipped, so a page of 10 holds the remaining 8.
  const last = await read('/api/prompts?media=image&limit=10&offset=20')
  expect(last.items).toHaveLength(8)
  // Both words must occur in a work for it to be found.
  const foxes = await read('/api/prompts?q=fox%20snow&limit=24')
  expect(foxes.items).toHaveLength(2)
  expect((await read(`/api/prompts?ids=${foxes.items[0].tweet_id}&limit=1`)).items).toEqual([foxes.items[0]])

  const { tools, tags } = await read('/api/catalog?media=video')
  const [tool, tag] = [tools[0], tags[0]]
  // The catalog's counts must equal the totals of a search with the same filter.
  expect((await read(`/api/prompts?media=video&tool=${tool.tool}&limit=24`)).total).toBe(tool.count)
  expect((await read(`/api/prompts?media=video&tag=${tag.value}&limit=24`)).total).toBe(tag.count)
})

test('a clip of the archive can be read in part', async () => {
  const { items } = await read('/api/prompts?media=video&limit=1')
  const path = `/${items[0].videos[0].local}`
  // An MP4 file begins with a four byte length followed by the box type, so bytes 4 to 7 read
  // ftyp.
  const part = await get(path, { range: 'bytes=4-7' })
  expect([part.status, part.headers.get('content-type'), await part.text()]).toEqual([
    206,
    'video/mp4',
    'ftyp',
  ])
  expect((await get(path, { range: 'bytes=999999999-' })).status).toBe(416)
  // URL resolves these dots before sending, so the server is asked for /cloud.sqlite.
  expect((await get('/images/../cloud.sqlite')).status).toBe(404)
  // The encoded slashes keep this one segment, so the dots reach the server and its own path
  // handling is tested.
  expect((await get('/images/%2e%2e%2f%2e%2e%2fcloud.sqlite')).status).toBe(404)
})

test('a film of the showcase plays as a stream', async () => {
  const { version, films } = await read('/library-content/showcase/current.json')
  const detail = await read(`/library-content/showcase/releases/${version}/films/${films[0].id}.json`)
  const { master, manifest, low } = detail.playback.adaptive
  expect(await (await get(master)).text()).toBe(manifest)
  // Resolved against the master list's address, as a player would do it.
  const list = new URL('low/index.m3u8', new URL(master, cloud.origin))
  expect(await (await get(list.href)).text()).toBe(low)
  // Lines with # are playlist tags; the remaining ones name the pieces.
  const pieces = low.split('\n').filter((line: string) => line && !line.startsWith('#'))
  // The film lasts 6 seconds and is cut every 2.
  expect(pieces).toHaveLength(3)
  const piece = await get(new URL(pieces[2], list).href)
  // measure reads from a path, so the piece is saved first. Measuring the last one shows that a
  // later piece also decodes by itself, with picture and sound.
  await writeFile(join(cloud.directory, 'piece.ts'), Buffer.from(await piece.arrayBuffer()))
  expect(await measure(join(cloud.directory, 'piece.ts'))).toMatchObject({
    width: 960,
    height: 540,
    sound: true,
  })
})
