/*
 * Sends searches through the web search client to a local cloud that runs for the length of the
 * tests, and checks the samples found, the words of each failure, and how a key and a stop signal
 * are passed on. The query itself picks the outcome, by a `!` word or a `site:` filter.
 */
import { afterAll, expect, test } from 'vitest'
import { createWebSearch } from '#agent-core/web/web-search'
import { startTestCloud } from '#tools/local-cloud/testing'
import { searchAddress } from './address.ts'

const cloud = await startTestCloud()
afterAll(() => cloud.stop())
const endpoint = searchAddress(cloud.origin)
const search = createWebSearch({ endpoint })

test.each([
  ['lamps', [1, 2, 3]],
  ['lamps !text', [1, 2, 3]],
  ['lamps !none', []],
  ['lamps site:example.org', [2, 3]],
  ['lamps SITE:*.example.org', [2]],
  ["ann's lamps -site:'example.org'", [1]],
  ['lamps site:https://example.org/samples/3', [3]],
  ['"lamps site:example.org"', [1, 2, 3]],
])('“%s” finds the samples %j', async (query, samples) => {
  const { results } = await search(query, 3)
  expect(results.map(({ url }) => Number(url.at(-1)))).toEqual(samples)
})

test.each([
  [' a ', '请输入 2 到 300 字'],
  ['site:example.org', '请在站点范围之外'],
  ['lamps site:', 'site: 后请填写'],
  ['lamps site:a.*.org', 'site: 后请填写'],
  ['lamps site:example.net', '不能据此判断没有相关资料'],
  ['lamps !busy', '额度或频率已达上限'],
  ['lamps !limit', '额度或频率已达上限'],
  ['lamps !denied', '搜索暂不可用'],
  ['lamps !huge', '搜索响应过大'],
  ['lamps !moved', '也可直接读取已知网址'],
])('“%s” fails with “%s”', (query, words) => expect(search(query, 1)).rejects.toThrow(words))

test('the key travels in its header, and a search that gets no answer can be stopped', async () => {
  const stop = new AbortController()
  const keys = new Set<string | null>()
  const keyed = createWebSearch({
    endpoint,
    apiKey: () => ' secret ',
    fetchImpl(url, init) {
      keys.add(new Headers(init.headers).get('x-api-key'))
      // The abort waits for `setImmediate`, so the `fetch` below has been called by the time the
      // signal fires.
      if (String(init.body).includes('!silent')) setImmediate(() => stop.abort(new Error('stopped')))
      return fetch(url, init)
    },
  })
  await expect(keyed('lamps !silent', 1, stop.signal)).rejects.toThrow('stopped')
  // The set folds repeated requests into one entry, and a request without the header would add
  // null.
  expect([...keys]).toEqual(['secret'])
})
