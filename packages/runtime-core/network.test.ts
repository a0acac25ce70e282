/*
 * Checks the two steps of a guarded download: refusing hosts that are or resolve to private
 * addresses, then fetching over a connection pinned to a given list. The fetch tests use real HTTP
 * servers on loopback, which the address check would refuse, so they pass `here` straight to
 * `fetchPinnedResponse`. Each server leaves a stop function in `stops` for the end of its test.
 */
import { once } from 'node:events'
import { type RequestListener, createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { brotliCompressSync, gzipSync } from 'node:zlib'
import { afterEach, expect, test } from 'vitest'
import { fetchPinnedResponse, privateHost, publicAddresses } from '#runtime-core/network'

const here = [{ address: '127.0.0.1', family: 4 }]
const stops: Array<() => void> = []
afterEach(() => stops.splice(0).forEach(stop => stop()))

/** A server that only a pinned connection finds: nobody knows its name. */
async function serve(listener: RequestListener) {
  const server = createServer(listener).listen(0, '127.0.0.1')
  await once(server, 'listening')
  // Open connections would keep the server from closing, such as the one whose answer never ends,
  // so they are cut as well.
  stops.push(() => void server.close().closeAllConnections())
  return new URL(`http://somewhere.invalid:${(server.address() as AddressInfo).port}/`)
}

test.each(
  Object.entries({
    'LOCALHOST.': true,
    'printer.local': true,
    '': true,
    '10.1.2.3': true,
    '172.32.0.1': false,
    '255.255.255.255': true,
    '8.8.8.8': false,
    '[::1]': true,
    '[::ffff:127.0.0.1]': true,
    '2001:db8::1': true,
    'fe80::1%eth0': true,
    '[2606:4700::1111]': false,
    'example.com': false,
    'localhost.example.com': false,
  }),
)('privateHost(%j) is %s', (host, expected) => {
  expect(privateHost(host)).toBe(expected)
})

test('a name is public only when every one of its addresses is', async () => {
  const resolve = (...addresses: string[]) =>
    publicAddresses('example.com', {
      lookupImpl: async () => addresses.map(address => ({ address, family: 4 })),
    })
  expect(await resolve('8.8.8.8', '1.1.1.1')).toHaveLength(2)
  // An empty answer contains no private address, so it needs a check of its own to be refused.
  for (const addresses of [['8.8.8.8', '192.168.1.1'], []])
    await expect(resolve(...addresses)).rejects.toMatchObject({ status: 422, message: '这个地址不允许抓取' })

  const unknown = publicAddresses('example.com', { lookupImpl: () => Promise.reject(new Error('ENOTFOUND')) })
  await expect(unknown).rejects.toMatchObject({ message: '这个地址无法解析，已中止抓取' })
  const abort = new AbortController()
  const slow = publicAddresses('example.com', {
    signal: abort.signal,
    // This lookup never settles, so only the signal can end the wait; its reason comes through in
    // place of the text for unresolved names.
    lookupImpl: () => new Promise(() => {}),
  })
  abort.abort(new Error('enough'))
  await expect(slow).rejects.toThrow('enough')
})

test('a connection goes to the checked address, under the name of the URL', async () => {
  const address = await serve(async (request, response) => {
    const body = (await request.toArray()).join('')
    response.end(JSON.stringify([request.method, request.headers.host, request.headers.accept, body]))
  })
  const response = await fetchPinnedResponse(address, here, {
    method: 'POST',
    headers: { accept: 'text/html' },
    body: new Blob(['hello']).stream(),
  })
  expect(await response.json()).toEqual(['POST', address.host, 'text/html', 'hello'])
})

test('a redirect to a private address is returned, and refused at the next check', async () => {
  // The body is plain text despite the gzip header: a redirect is passed on without decoding,
  // which would fail here.
  const address = await serve((_request, response) =>
    response.writeHead(302, { location: 'http://169.254.169.254/', 'content-encoding': 'gzip' }).end('moved'),
  )
  const response = await fetchPinnedResponse(address, here)
  expect([response.status, await response.text()]).toEqual([302, 'moved'])
  const next = new URL(response.headers.get('location')!)
  await expect(publicAddresses(next.hostname)).rejects.toMatchObject({ status: 422 })
})

test('codings are undone, the last one first', async () => {
  // The header names codings in the order they were applied, so Brotli has to come off before
  // gzip.
  const address = await serve((_request, response) =>
    response
      .writeHead(200, { 'content-encoding': 'gzip, br', etag: '"1"' })
      .end(brotliCompressSync(gzipSync('text'))),
  )
  const response = await fetchPinnedResponse(address, here)
  expect(await response.text()).toBe('text')
  expect(Object.fromEntries(response.headers)).toMatchObject({ 'accept-ranges': 'none' })
  for (const name of ['content-encoding', 'content-length', 'etag'])
    expect(response.headers.has(name)).toBe(false)
})

test.each([
  ['unknown coding', 200, 'zstd', '下载响应采用了不支持的压缩格式'],
  ['too many codings', 200, 'br,br,br,br,br,br', '下载响应采用了不支持的压缩格式'],
  ['compressed part', 206, 'gzip', '分段内容采用了压缩编码，已中止读取'],
  ['part', 206, '', '在线服务只返回了部分内容，已中止读取'],
])('%s is refused', async (_name, status, coding, message) => {
  const address = await serve((_request, response) =>
    response.writeHead(status, { 'content-encoding': coding }).end('x'),
  )
  // Only the row without a coding asks for the whole file. The gzip part is refused even though
  // parts are accepted.
  const allowPartial = coding !== ''
  await expect(fetchPinnedResponse(address, here, { allowPartial })).rejects.toMatchObject({
    status: 502,
    message,
  })
})

test('damaged and aborted bodies fail while they are read', async () => {
  const damaged = await serve((_request, response) =>
    response.writeHead(200, { 'content-encoding': 'gzip' }).end('no gzip'),
  )
  await expect(fetchPinnedResponse(damaged, here).then(response => response.text())).rejects.toThrow()

  const endless = await serve((_request, response) => void response.write('first'))
  const abort = new AbortController()
  const response = await fetchPinnedResponse(endless, here, { signal: abort.signal })
  // Reading starts before the abort, so the signal has to break a body already under way, not the
  // request.
  const text = response.text()
  abort.abort(new Error('enough'))
  await expect(text).rejects.toThrow('enough')
})
