import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { fetchLibraryReferenceImage } from '#agent-core/library/fetch-reference'
import type { JsonRecord } from '#contracts/json'
import type { RuntimeServices } from '#runtime/services'
import { areas } from '#runtime/areas'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { startTestCloud, type TestCloud } from '#tools/local-cloud/testing'
import { libraryTools, quoteTools } from './service-tools.ts'

let cloud: TestCloud
let runtime: Awaited<ReturnType<typeof startTestRuntime>>
let services: RuntimeServices
/** Answers in the cloud's place. */
let passing: (path: string) => Response | undefined

beforeAll(async () => {
  vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
  cloud = await startTestCloud()
  const requestFetch = async (url: URL, init: RequestInit) => passing?.(url.pathname) ?? fetch(url, init)
  runtime = await startTestRuntime({ origin: cloud.origin, requestFetch }, [
    ...areas,
    all => ((services = all), {}),
  ])
})
afterAll(async () => {
  await runtime?.stop()
  await cloud?.stop()
})
beforeEach(() => void (passing = () => undefined))

// eslint-disable-next-line @typescript-eslint/no-explicit-any -- a test reads just what it expects
function call(name: string, args: JsonRecord): Promise<any> {
  const tool = [...libraryTools(services), ...quoteTools(services)].find(each => each.name === name)!
  return services.toolFiles.run(() => tool.execute(args, {}))
}
const search = (args: JsonRecord) => call('searchInspirationLibrary', args)
const stored = async () => (await services.files.list()).map(({ path }) => path)

test('a page goes on from the archive into the showcase, which answers alone when the archive is down', async () => {
  const { total } = await search({ source: 'archive' })
  const page = await search({ offset: total - 2 })
  expect(page).toMatchObject({ partial: false, total: total + 4, limit: 5 })
  expect(page.items.map(({ source }: JsonRecord) => source)).toEqual([
    'archive',
    'archive',
    ...Array(3).fill('showcase'),
  ])
  for (const item of page.items) {
    expect(item).toMatchObject({
      prompt: expect.stringMatching(/\S/),
      translations: { 'zh-Hans': expect.any(String) },
    })
    expect(item).not.toHaveProperty('author')
  }
  expect((await search({ limit: 50 })).items).toHaveLength(12)

  const { tags } = await call('getInspirationLibraryCatalog', { media: 'video' })
  const theme = tags.at(-1)
  expect((await search({ source: 'showcase', tag: theme.value })).total).toBe(theme.count)

  passing = path => (path === '/api/prompts' ? new Response(null, { status: 500 }) : undefined)
  expect(await search({})).toMatchObject({
    partial: true,
    total: 4,
    archiveError: '灵感库查询失败（HTTP 500）',
  })
  await expect(search({ source: 'archive' })).rejects.toMatchObject({ status: 502 })
  passing = () => Response.json({ dataset_version: 'v', dataset_ready: true })
  await expect(search({ source: 'archive' })).rejects.toThrow('尚未对齐')
})

test('three pictures are saved, and when the second fails none is left', async () => {
  let pictures = 0
  passing = path => (path.startsWith('/images/') && ++pictures === 2 ? new Response('<p>') : undefined)
  await expect(search({ media: 'image', saveReference: 3 })).rejects.toMatchObject({ status: 415 })
  expect(await stored()).toEqual([])

  const { savedReferences } = await search({
    media: 'image',
    saveReferences: [2, 0, 1],
    outputDirectory: 'AUTO',
  })
  expect(savedReferences).toMatchObject([2, 0, 1].map(index => ({ index, mime: 'image/jpeg' })))
  expect(await stored()).toEqual(savedReferences.map(({ path }: JsonRecord) => path).sort())
  expect(savedReferences[0].path).toMatch(/^参考图片\/reference-\w{12}-[\w-]{36}\.jpeg$/)
})

test.each([
  [{ saveReferences: [0, 0] }, '不能包含重复索引'],
  [{ saveReferences: [7] }, '必须落在 0–2 范围内'],
  [{ saveReferences: [0], saveReference: true }, '不能同时传入'],
  [{ saveReference: 4 }, '只有 3 张可用图片'],
  [{ saveReference: 0 }, '1–6 的整数'],
  [{ saveReference: 7 }, '一次最多保存 6 张'],
  [{ saveReference: true, outputDirectory: 'nodes' }, '该路径受保护'],
])('saving %j is refused', async (args, words) => {
  await expect(search({ media: 'image', limit: 3, ...args })).rejects.toThrow(words)
})

test('a picture of the archive on this device is read, but no link leads out of it', async () => {
  const archiveRoot = join(runtime.directory, 'archive')
  mkdirSync(join(archiveRoot, 'images'), { recursive: true })
  for (const file of ['images/a.JPG', 'secret.png']) writeFileSync(join(archiveRoot, file), 'bytes')
  symlinkSync(join(archiveRoot, 'secret.png'), join(archiveRoot, 'images/link.png'))
  const read = (local: string) =>
    fetchLibraryReferenceImage({ archiveRoot, web: services.web }, { id: '', index: 0, url: '', local })
  expect(await read('images/a.JPG')).toMatchObject({ mime: 'image/jpeg', bytes: { length: 5 } })
  for (const path of ['images/link.png', 'images/../secret.png'])
    await expect(read(path)).rejects.toThrow('越界')
})

test('every model has a price with its defaults, which makes no task and costs nothing', async () => {
  await expect(call('listGenerationModels', { kind: 'image' })).rejects.toThrow('请先登录账号')
  await runtime.ask('POST', '/api/imagine/email/verify-code', { email: 'ann@example.com', code: '123456' })
  const balance = async () =>
    (await runtime.ask('GET', '/api/imagine/session?fresh=1')).body.session.user.points
  const before = await balance()

  for (const kind of ['image', 'video'])
    for (const { id, defaults } of (await call('listGenerationModels', { kind })).models) {
      const quote = await call('quoteGeneration', { kind, model: id })
      expect(quote.settings).toEqual(defaults)
      expect(quote.points).toBeGreaterThan(0)
    }
  const clip = (duration: number) =>
    call('quoteGeneration', { kind: 'video', model: 'seedance-2.0', duration })
  expect((await clip(10)).points).toBe(2 * (await clip(5)).points)
  await expect(call('quoteGeneration', { kind: 'video', model: 'none' })).rejects.toThrow('seedance-2.0')
  await expect(clip(0)).rejects.toThrow('duration')
  expect([await balance(), await services.tasks.pending('default')]).toEqual([before, []])
})
