import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ShowcaseContent } from './showcase-content.ts'

const version = 'a'.repeat(64)
const media = { video: '/showcase/a.mp4', poster: '/landing/a.webp' }
const film = { id: 'fox', title: ['狐'], category: [], theme: 't', hasPrompt: true, ...media }
const catalog = { schema: 1, version, films: [film], themes: [] }

/** A cache, and a cloud whose documents are found by their file names. */
function openShowcase(documents: Record<string, object>) {
  const directory = mkdtempSync(join(tmpdir(), 'quor-showcase-'))
  onTestFinished(() => rmSync(directory, { recursive: true }))
  const asked: string[] = []
  async function fetchFile(path: string) {
    asked.push(path)
    const document = documents[path.split('/').at(-1)!]
    if (!document) throw new TypeError('fetch failed')
    return document instanceof Response ? document : Response.json(document)
  }
  return { directory, asked, start: () => new ShowcaseContent({ directory, fetchFile }) }
}

test('what was read once answers after a restart without the cloud, which is asked once a minute', async () => {
  const detail = { schema: 1, version, id: 'fox', prompt: 'p', translations: {}, playback: {} }
  const index = { ...catalog, films: [{ ...film, prompt: 'p', translations: {} }] }
  const documents: Record<string, object> = {
    'current.json': catalog,
    'fox.json': detail,
    'search.json': index,
  }
  const { asked, start } = openShowcase(documents)
  const readAll = (showcase: ShowcaseContent) =>
    Promise.all([showcase.searchCatalog(), showcase.detail(version, 'fox'), showcase.detail(version, 'fox')])
  await readAll(start())
  expect(asked.splice(0)).toHaveLength(3)

  for (const name in documents) delete documents[name]
  const showcase = start()
  expect(await readAll(showcase)).toEqual([index, detail, detail])
  await showcase.catalog()
  expect(asked).toHaveLength(1)
  expect([await showcase.catalog(true), asked.length]).toEqual([catalog, 2])
  expect(await showcase.archiveTranslations()).toEqual({})
  await expect(showcase.detail(version, '../x')).rejects.toMatchObject({ status: 404 })
})

test.each([
  ['an id twice', { ...catalog, films: [film, film] }],
  ['a path that climbs', { ...catalog, films: [{ ...film, video: '/showcase/../api/x' }] }],
  ['an encoded slash', { ...catalog, films: [{ ...film, video: '/showcase/a%2Fb' }] }],
  ['another host', { ...catalog, films: [{ ...film, poster: '//host/showcase/a' }] }],
  ['too many bytes', { ...catalog, filling: 'x'.repeat(4 * 1024 * 1024) }],
  ['another type', new Response(JSON.stringify(catalog))],
])('a catalogue with %s is refused and not stored', async (_, document) => {
  const { directory, start } = openShowcase({ 'current.json': document })
  await expect(start().catalog()).rejects.toMatchObject({ status: 503 })
  expect(readdirSync(directory)).toEqual([])
})

test('beside a new release, the two newest stay', async () => {
  const { directory, start } = openShowcase({ 'current.json': catalog })
  for (const [age, letter] of [...'abcde'].entries()) {
    mkdirSync(join(directory, letter.repeat(64)))
    utimesSync(join(directory, letter.repeat(64)), age, age)
  }
  await start().catalog()
  expect(readdirSync(directory).map(name => name.slice(0, 2))).toEqual(['aa', 'cu', 'dd', 'ee'])
})
