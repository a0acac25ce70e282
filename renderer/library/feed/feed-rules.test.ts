/*
 * Checks the rules by which the feed reads and merges sessions, picks the models to offer and
 * repeats busy requests. The functions run for real; just `fetch` is replaced, in the last test.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { libraryApi } from '#contracts/api/library'
import { askLibrary } from './ask-library.ts'
import { gallerySessionId } from './gallery-session-id.ts'
import { mergeSession, readGallerySession } from './gallery-session.ts'
import { offeredTools } from './offered-tools.ts'

const ID = '3f2b8c1e-5d47-4a9b-8e61-7c0d9a4b2f15'
/**
 * The id is in capitals here, so each successful read also shows that case is ignored.
 */
const file = (references: unknown, more = {}) => ({
  schema_version: 'kvt-gallery-session-v1',
  taxonomy_version: 'kvt-visual-v2',
  session_id: ID.toUpperCase(),
  references,
  ...more,
})

test('a session shows each work once, in its own order, however carelessly it was written', () => {
  const references = [
    { tweet_id: ' 2 ', rank: 9, match_reasons: ['', 7, ' light '] },
    null,
    { tweet_id: '1' },
  ]
  // Five entries go in and three come out: the null becomes an entry without an id and is dropped,
  // as is the second "2".
  const session = readGallerySession(file([...references, { tweet_id: '2' }, { tweet_id: '3' }]), ID)
  expect(session.references[0]).toMatchObject({ rank: 9, match_kind: 'exact', match_reasons: ['light'] })
  expect(session.derived_prompt).toEqual({ en: '', 'zh-Hans': '' })
  // The library answers in another order and with a numeric id; the session's order and string ids
  // win.
  const merged = mergeSession(session, [{ tweet_id: 1 }, { tweet_id: '2' }])
  expect(merged).toMatchObject({ items: [{ tweet_id: '2' }, { tweet_id: '1' }], missing: ['3'] })
})

test('a session that is another, or names nothing, is refused', () => {
  // This turns the version digit of the third group from 4 to 1.
  expect(gallerySessionId(ID.replace('-4', '-1'))).toBe('')
  expect(() => readGallerySession(file([{}]), ID)).toThrow('contains no references')
  expect(() =>
    readGallerySession(file([{ tweet_id: '1' }], { session_id: crypto.randomUUID() }), ID),
  ).toThrow('ID')
})

test('each medium offers its own models, in their commonest spelling', () => {
  // "Flux" and "flux." share a key and 9 beats 4; "Rare" is under three, "A / B" names two, and
  // Qwen counts as a text model.
  const counts = {
    Flux: 4,
    'flux.': 9,
    Rare: 2,
    'Kling 2.1': 8,
    'Grok Imagine': 5,
    'A / B': 7,
    'Qwen Image': 7,
  }
  const tools = Object.entries(counts).map(([tool, count]) => ({ tool, count }))
  expect(offeredTools(tools, 'image')).toEqual(['flux.', 'Grok Imagine'])
  expect(offeredTools(tools, 'video')).toEqual(['Kling 2.1', 'Grok Imagine'])
})

test('a busy library is asked three times more', async () => {
  // The header asks for one millisecond, which keeps the waits short.
  const fetch = vi.fn(async () => new Response(null, { status: 503, headers: { 'retry-after': '0.001' } }))
  vi.stubGlobal('fetch', fetch)
  onTestFinished(() => void vi.unstubAllGlobals())
  const answer = askLibrary(libraryApi.catalog, { media: 'image' }, new AbortController().signal)
  await expect(answer).rejects.toThrow('API 503')
  expect(fetch).toHaveBeenCalledTimes(4)
})
