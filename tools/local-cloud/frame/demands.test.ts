/*
 * Checks against a running test cloud that a request lacking a demanded header is refused by that
 * header's name. Each case asks twice, first as the test user normally does and then with the one
 * header emptied.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { signIn, startTestCloud, type TestCloud } from '#tools/local-cloud/testing'

let cloud: TestCloud
beforeAll(async () => void (cloud = await startTestCloud()))
afterAll(() => cloud.stop())

const reference = `/api/imagine/desktop/references/${'a'.repeat(64)}.png`

test.each([
  ['GET', '/api/imagine/ledger', 'origin'],
  ['POST', '/api/imagine/profile', 'content-type'],
  ['POST', '/api/imagine/desktop/generate', 'x-workspace-project'],
  ['POST', '/api/imagine/text', 'x-quorvex-workspace'],
  ['POST', reference, 'content-type'],
])('%s %s needs the header %s', async (method, path, header) => {
  const user = await signIn(cloud)
  // The reference path demands a media type even in the first request. `headers` is spread after
  // it, so the emptied value wins.
  const type: HeadersInit = path === reference ? { 'content-type': 'image/png' } : {}
  const missing = async (headers: object) =>
    (await user.ask(method, path, method === 'POST' ? {} : undefined, { ...type, ...headers })).missing
  expect([await missing({}), await missing({ [header]: '' })]).toEqual([undefined, header])
})
