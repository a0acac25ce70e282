/*
 * Runs the web tools against a local server that answers from a table of replies. The tools
 * believe they read example.com: the name lookup is replaced by a fixed address, and the fetch
 * keeps only the path and sends it to the local server. Redirects, decoding, extraction and paging
 * are thus tested through the public entry point. The last test changes the table, so it relies on
 * no later test needing the old text.
 */
import { createServer } from 'node:http'
import { gzipSync } from 'node:zlib'
import { afterAll, expect, test } from 'vitest'
import { openServer } from '#tests/support/open-server'
import { createWebTools } from './web-tools.ts'

const prose =
  '<p>Light falls from the left, and the second lamp only softens what the first one has drawn.</p>'.repeat(8)
const html = { 'content-type': 'text/html' }
const plain = { 'content-type': 'text/plain' }
/**
 * The numbered paths form a chain: each redirects to the one below it, and the first to the JSON
 * reply.
 */
const replies: Record<string, [status: number, headers: Record<string, string>, body?: string | Buffer]> = {
  '/article': [
    200,
    html,
    `<!doctype html><html><head><title>Lighting</title><base href="/docs/"></head><body><nav>Menu</nav><article>
    ${prose}<p>See <a href="lamps">lamps</a>, or <a href="mailto:a@example.com">write</a>.</p><pre><code>lamp.on()</code></pre>
    <table><tr><th>Lamp</th><th>Watt</th></tr><tr><td>Key</td><td>300</td></tr></table><script>evil()</script></article></body></html>`,
  ],
  '/gbk': [200, html, Buffer.from('<meta charset="gbk"><p>\xc4\xe3\xba\xc3</p>', 'latin1')],
  '/terse': [200, html, '<!doctype html><html lang=en><title>Lamps</title><p>No body'],
  '/capitals': [200, html, '<HTML><BODY><A HREF="a">A</A> <A HREF="javascript:b()">B</A><P HIDDEN>C'],
  '/xhtml': [200, html, '<html xmlns="x"><head><script src="a"/></head><body><p>Strict</p></body></html>'],
  '/json': [200, { 'content-type': 'application/ld+json' }, '{"a":1}'],
  '/long': [200, plain, 'x'.repeat(50_000)],
  '/picture': [200, { 'content-type': 'image/png' }],
  '/empty': [200, html, '<script>render()</script>'],
  '/crowded': [200, html, '<i>a</i>'.repeat(20_001)],
  '/packed': [200, { ...plain, 'content-encoding': 'gzip' }, gzipSync('x'.repeat(3_000_000))],
  '/inward': [301, { location: 'http://192.168.0.1/' }],
  '/file': [302, { location: 'file:///etc/passwd' }],
  '/1': [302, { location: '/json' }],
  '/2': [303, { location: '/1' }],
  '/3': [307, { location: '/2' }],
  '/4': [308, { location: '/3' }],
}
const server = createServer((request, response) => {
  // A path that is not in the table gets a 404, which the test for a missing page uses.
  const [status, headers, body] = replies[request.url!] ?? [404, plain]
  response.writeHead(status, headers).end(body)
})
const origin = await openServer(server)
afterAll(() => void server.close())

const web = createWebTools({
  lookupImpl: async () => [{ address: '93.184.216.34', family: 4 }],
  // Without this, the requests would leave for the real host; the origin of the address is dropped
  // here.
  fetchImpl: (url, init) => fetch(origin + new URL(String(url)).pathname, init),
})
const read = (path: string, reading = {}) =>
  web.fetchPublicText(`https://example.com${path}`, undefined, reading)

test('an article comes as markdown with its links, code and tables', async () => {
  const { title, text } = await read('/article')
  expect(title).toBe('Lighting')
  // The base element moves the relative link under /docs/, and a link that is no web address keeps
  // its words but loses its target.
  expect(text).toContain('See [lamps](https://example.com/docs/lamps), or write.')
  expect(text).toContain('```\nlamp.on()\n```')
  expect(text).toContain('| Lamp | Watt |\n| Key | 300 |')
  expect(text).not.toMatch(/Menu|evil/)
})

// The third path takes three redirects to reach the JSON, exactly as many as are followed.
test.each([
  ['/gbk', { text: '你好' }],
  ['/terse', { title: 'Lamps', text: 'No body' }],
  ['/capitals', { text: '[A](https://example.com/a) B' }],
  ['/xhtml', { text: 'Strict' }],
  ['/3', { url: 'https://example.com/json', text: '{"a":1}' }],
])('%s reads %j', async (path, page) => expect(await read(path)).toMatchObject(page))

// The fourth path needs a fourth redirect and fails with 502. The packed reply is small on the
// wire but unpacks to 3,000,000 bytes, over the limit of 2,000,000, and the crowded one has 20,001
// elements where 20,000 are allowed.
test.each([
  ['/picture', 415],
  ['/empty', 422],
  ['/crowded', 413],
  ['/packed', 413],
  ['/inward', 422],
  ['/file', 422],
  ['/4', 502],
  ['/missing', 502],
])('%s is refused with %i', (path, status) => expect(read(path)).rejects.toMatchObject({ status }))

test('a long page is read in pieces of one version', async () => {
  // Of 50,000 characters, the pieces start at 0, 20,000 and 40,000, and the last holds 10,000.
  const { contentHash, nextOffset } = await read('/long')
  expect(await read('/long', { offset: nextOffset, contentHash })).toMatchObject({ nextOffset: 40_000 })
  expect(await read('/long', { offset: 40_000, contentHash })).toMatchObject({
    nextOffset: null,
    text: 'x'.repeat(10_000),
  })
  // Going on without the hash is refused before anything is fetched.
  await expect(read('/long', { offset: nextOffset })).rejects.toMatchObject({ status: 422 })
  // The length stays the same, so only the hash can tell that the page has changed.
  replies['/long']![2] = 'y'.repeat(50_000)
  await expect(read('/long', { offset: nextOffset, contentHash })).rejects.toMatchObject({ status: 409 })
})
