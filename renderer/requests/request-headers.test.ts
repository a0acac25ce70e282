/*
 * Sends requests through the wrapped `window.fetch` and reads the headers off what would have gone
 * out. `openPage` builds a page from stubs and freshly loaded modules, `keep` stands where the
 * network would be and records into `sent`, and `headersOf` reports on the last entry there.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

const EPOCH = '3f2504e0-4f89-41d3-9a0c-0305e82c3301'
const sent: Request[] = []

beforeEach(() => {
  vi.resetModules()
  sent.length = 0
  vi.stubGlobal('location', new URL('http://127.0.0.1:4000/some/page'))
  vi.stubGlobal('document', { documentElement: { lang: 'ja' } })
})
afterEach(() => vi.unstubAllGlobals())

/** The page's modules as a fresh page has them, with the main process answering `epoch`. */
async function openPage(epoch?: string) {
  const keep = async (input: RequestInfo, init?: RequestInit) => {
    sent.push(new Request(typeof input === 'string' ? new URL(input, location.href) : input, init))
    return new Response()
  }
  const quorDesktop = epoch === undefined ? undefined : { getDocumentEpoch: async () => epoch }
  vi.stubGlobal('window', { fetch: keep, quorDesktop })
  const { installWorkspaceRequestHeaders } = await import('./request-headers.ts')
  installWorkspaceRequestHeaders()
  installWorkspaceRequestHeaders()
  return import('#renderer/scope/workspace-scope')
}

const headersOf = async (input: RequestInfo, init?: RequestInit) => {
  await window.fetch(input, init)
  const { headers } = sent.at(-1)!
  return ['x-workspace-project', 'accept-language', 'x-quorvex-document', 'x-own'].map(name =>
    headers.get(name),
  )
}

test('requests to our server name project, language and page; others go out as they are', async () => {
  const { setWorkspaceProject } = await openPage(EPOCH)
  expect(await headersOf('/api/imagine/config')).toEqual([null, 'ja', EPOCH, null])

  setWorkspaceProject('film')
  // The page's `ja` replaces this `de`, while `x-own` passes through.
  const own = { headers: { 'x-own': '1', 'accept-language': 'de' } }
  expect(await headersOf('/api/files', own)).toEqual(['film', 'ja', EPOCH, '1'])
  // A project named in the address keeps `film` out of the header.
  expect(await headersOf('/api/files?path=a&project=b')).toEqual([null, 'ja', EPOCH, null])
  const request = new Request('http://127.0.0.1:4000/api/files', { method: 'POST', body: 'text', ...own })
  expect(await headersOf(request)).toEqual(['film', 'ja', EPOCH, '1'])
  expect(await sent.at(-1)!.text()).toBe('text')

  // Outside `/api/`, on another host, on another port: `isOwnApi` turns each down, so not even the
  // language is added.
  for (const address of ['/health', 'https://example.com/api/files', 'http://127.0.0.1:4001/api/files']) {
    expect(await headersOf(address)).toEqual([null, null, null, null])
  }
})

test('a plain browser page has no epoch, and a page with a broken one sends nothing', async () => {
  await openPage()
  expect(await headersOf('/api/files')).toEqual([null, 'ja', null, null])

  // Otherwise `installed` would still be true, and the second page's new `fetch` would stay
  // unwrapped.
  vi.resetModules()
  // The epoch must be 36 lower-case hex digits and hyphens, so upper case makes it fail.
  await openPage(EPOCH.toUpperCase())
  sent.length = 0
  await expect(window.fetch('/api/files')).rejects.toThrow('工作区页面初始化失败，请重新打开')
  // The rejected promise is kept, so a second request fails alike without asking for the epoch
  // again.
  await expect(window.fetch('/api/files')).rejects.toThrow('工作区页面初始化失败，请重新打开')
  expect(sent).toEqual([])
})
