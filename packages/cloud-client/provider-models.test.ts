/*
 * Reads model lists from a mock vendor through the real provider fetch, so that addresses,
 * headers, paging and refusals are tested together. Each read sets the vendor's reply and empties
 * its record of requests, and the tests then compare the result with the paths asked for. Because
 * all tests share that one vendor, reads must not overlap.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ProviderProtocol } from '#contracts/models/text-models'
import { startTextVendor, type VendorRequest } from '#tests/support/text-vendor'
import { createProviderFetch } from './provider-fetch.ts'
import { fetchProviderModels } from './provider-models.ts'

let vendor: Awaited<ReturnType<typeof startTextVendor>>
beforeAll(async () => {
  vendor = await startTextVendor()
})
afterAll(() => vendor.stop())

function read(protocol: ProviderProtocol, reply: (request: VendorRequest) => unknown) {
  vendor.requests.length = 0
  // A test may give a plain value, sent as JSON with status 200, or a whole Response when the
  // status or a broken body matters.
  vendor.reply = request => {
    const body = reply(request)
    return body instanceof Response ? body : Response.json(body)
  }
  // The address is a bare origin, so the `/v1beta` and `/v1` in the expected paths are added on
  // the way.
  const connection = { apiUrl: vendor.origin, protocol, apiKey: 'key' }
  const signal = AbortSignal.timeout(5000)
  return fetchProviderModels(connection, { fetchImpl: createProviderFetch(fetch), signal })
}
const asked = () => vendor.requests.map(({ path }) => path)

test('lists are read to their last page', async () => {
  // The second page has no token, which ends the reading. `models/x` supports only `embed` and
  // must be missing from the result; the others lose their `models/` prefix.
  const google = await read('google-generative-ai', ({ path }) =>
    path.includes('pageToken=next')
      ? { models: [{ name: 'models/b', inputTokenLimit: 5 }] }
      : {
          models: [{ name: 'models/a' }, { name: 'models/x', supportedGenerationMethods: ['embed'] }],
          nextPageToken: 'next',
        },
  )
  expect(google).toMatchObject([{ id: 'a' }, { id: 'b', contextWindow: 5 }])
  expect(asked()).toEqual(['/v1beta/models?pageSize=1000', '/v1beta/models?pageSize=1000&pageToken=next'])
  expect(vendor.requests[0]!.headers['x-goog-api-key']).toBe('key')

  // Here the next page is asked for with the `last_id` of the one before, as long as `has_more` is
  // true.
  await read('anthropic-messages', ({ path }) =>
    path.includes('after_id=a')
      ? { data: [{ id: 'b' }] }
      : { data: [{ id: 'a' }], has_more: true, last_id: 'a' },
  )
  expect(asked()).toEqual(['/v1/models?limit=1000', '/v1/models?limit=1000&after_id=a'])
  expect(vendor.requests[0]!.headers).toMatchObject({ 'x-api-key': 'key', 'anthropic-version': '2023-06-01' })
})

/**
 * A function, because the table below is built before `beforeAll` has started the vendor and its
 * origin is known.
 */
const redirect = () =>
  new Response(null, { status: 302, headers: { location: `${vendor.origin}/elsewhere` } })
// Each row breaks one rule: more pages without a cursor, a cursor that comes twice, a page instead
// of JSON, `data` that is no list, one character over 5 MiB, a refused key, and a redirect.
test.each<[string, ProviderProtocol, () => unknown]>([
  ['模型列表分页标识无效，尚未读取完整列表', 'anthropic-messages', () => ({ data: [], has_more: true })],
  ['模型列表分页游标重复', 'google-generative-ai', () => ({ models: [], nextPageToken: 'same' })],
  ['模型列表返回的不是 JSON', 'openai-responses', () => new Response('<html>')],
  ['模型列表格式不受支持', 'openai-responses', () => ({ data: {} })],
  ['模型列表响应过大', 'openai-responses', () => new Response('x'.repeat(5 * 1024 * 1024 + 1))],
  [
    '模型账号验证未通过，请检查设置或重新登录。',
    'openai-completions',
    () => new Response('no', { status: 401 }),
  ],
  ['模型请求未完成，已收到的内容保留，可以继续。', 'openai-completions', redirect],
])('%s', async (message, protocol, reply) => {
  // The status is 422 for every row, even where the vendor itself answered 401 or 302.
  await expect(read(protocol, reply)).rejects.toMatchObject({ status: 422, message })
  // A followed redirect would show up here as a second request, carrying the key along.
  expect(asked()).not.toContain('/elsewhere')
})
