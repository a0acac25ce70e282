/*
 * Sends files through a real local server and checks status, headers and body as a client sees
 * them. The server answers with whatever the shared `file` holds, and `get` sets that just before
 * it fetches, so requests must run one after another. The header helpers are also called directly
 * where no connection is needed.
 */
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openServer } from '#tests/support/open-server'
import { filePreconditionStatus } from './file-conditions.ts'
import { forwardedFileHeaders } from './file-headers.ts'
import { serveFileContent, type ServedFile } from './serve-file.ts'

const folder = mkdtempSync(join(tmpdir(), 'quor-serve-'))
const onDisk = join(folder, 'ten')
/**
 * The same ten bytes as on disk. Each digit is its own offset, so a body shows which range was
 * cut.
 */
const inMemory = { bytes: Buffer.from('0123456789'), mime: 'video/mp4' }
let server: Server
let address: string
let file: ServedFile

beforeAll(async () => {
  writeFileSync(onDisk, inMemory.bytes)
  server = createServer((request, response) => {
    // False becomes 404 and a failure its own status. Once the headers are out, only cutting the
    // connection can still tell the client that something went wrong.
    serveFileContent(request, response, file, { etag: '"now"', headers: { 'x-extra': '1' } }).then(
      served => served || response.writeHead(404).end(),
      error => (response.headersSent ? response.destroy() : response.writeHead(error.status).end()),
    )
  })
  server.keepAliveTimeout = 0 // on a busy machine it would close a connection that is just being used again
  address = await openServer(server)
})
afterAll(() => {
  server.close()
  rmSync(folder, { recursive: true })
})

const get = (served: ServedFile, headers: Record<string, string> = {}, method = 'GET') => {
  file = served
  return fetch(address, { method, headers })
}

// The file's last offset is 9. `-3` counts from the end, 10 - 3 = 7, while `-20` and the huge end
// are clamped to the file. A start at 10 or a suffix of 0 holds no byte and gives 416. Reversed,
// empty and multiple ranges are ignored, which gives the whole file with 200.
test.each([
  ['bytes=0-', 206, 'bytes 0-9/10', '0123456789'],
  ['BYTES=2-3', 206, 'bytes 2-3/10', '23'],
  ['bytes=-3', 206, 'bytes 7-9/10', '789'],
  ['bytes=-20', 206, 'bytes 0-9/10', '0123456789'],
  ['bytes=8-99999999999999999999', 206, 'bytes 8-9/10', '89'],
  ['bytes=10-', 416, 'bytes */10', ''],
  ['bytes=-0', 416, 'bytes */10', ''],
  ['bytes=5-2', 200, null, '0123456789'],
  ['bytes=-', 200, null, '0123456789'],
  ['bytes=0-1,4-5', 200, null, '0123456789'],
])('range %s', async (range, status, place, body) => {
  // Disk and memory take different paths when sending, a stream or a slice, and must give the same
  // answer.
  for (const served of [inMemory, { diskPath: onDisk, mime: 'video/mp4', size: 10 }]) {
    const reply = await get(served, { range })
    expect([reply.status, reply.headers.get('content-range'), await reply.text()]).toEqual([
      status,
      place,
      body,
    ])
  }
})

test('a range of another version gets the whole file', async () => {
  expect((await get(inMemory, { range: 'bytes=0-1', 'if-range': '"now"' })).status).toBe(206)
  expect((await get(inMemory, { range: 'bytes=0-1', 'if-range': '"old"' })).status).toBe(200)
})

// `if-none-match` ignores the weak mark and gives 304 for GET and HEAD, 412 for PUT. `if-match`
// compares strictly, so a weak tag fails even against itself. A malformed list lets the first
// condition pass and makes the second fail.
test.each([
  ['GET', { 'if-none-match': 'W/"now"' }, '"now"', 304],
  ['PUT', { 'if-none-match': 'W/"now"' }, '"now"', 412],
  ['HEAD', { 'if-none-match': '"a" , "now"' }, '"now"', 304],
  ['GET', { 'if-none-match': '"now", garbage' }, '"now"', undefined],
  ['GET', { 'if-match': '*' }, '', undefined],
  ['GET', { 'if-match': '"now"' }, '"now"', undefined],
  ['GET', { 'if-match': 'W/"now"' }, 'W/"now"', 412],
  ['GET', { 'if-match': '"now", garbage' }, '"now"', 412],
])('conditions of %s %o', (method, headers, etag, status) => {
  expect(filePreconditionStatus({ method, headers }, etag)).toBe(status)
})

test('heads tell the length, and nothing served can run as a page', async () => {
  const head = await get({ diskPath: onDisk, mime: 'image/svg+xml' }, {}, 'HEAD')
  expect(Object.fromEntries(head.headers)).toMatchObject({
    'content-length': '10',
    'x-extra': '1',
    etag: '"now"',
    'x-content-type-options': 'nosniff',
    'content-security-policy': expect.stringMatching(/; sandbox$/),
  })
  const video = await get(inMemory)
  expect(video.headers.get('content-security-policy')).toContain(
    "media-src 'self'; sandbox allow-same-origin",
  )
  // The length of 9 counts the packed bytes, which no longer fits a body that fetch has unpacked.
  const relayed = new Response('', {
    headers: { 'content-encoding': 'gzip', 'content-length': '9', etag: '"a"' },
  })
  expect(forwardedFileHeaders(relayed)).toMatchObject({ etag: '"a"', 'x-content-type-options': 'nosniff' })
  expect(forwardedFileHeaders(relayed)).not.toHaveProperty('content-length')
})

test('what is missing, no file, or another file is refused before anything is sent', async () => {
  expect((await get({ diskPath: join(folder, 'gone'), mime: 'a/b' })).status).toBe(404)
  // The folder is no regular file, so `serveFileContent` gives false and the 404 comes from the
  // test server.
  expect((await get({ diskPath: folder, mime: 'a/b' })).status).toBe(404)
  expect((await get({ diskPath: onDisk, mime: 'a/b', size: 11 })).status).toBe(409)
})

test('a file that shrinks while it is sent never looks complete', async () => {
  const large = join(folder, 'large')
  // 64 MiB are meant to exceed what the connection buffers, so that the server is still reading
  // when the file is cut to 1 MiB. The bytes read then fall short of the announced length, and the
  // reply is broken off.
  writeFileSync(large, Buffer.alloc(64 * 1024 * 1024))
  const reply = await get({ diskPath: large, mime: 'a/b' })
  truncateSync(large, 1024 * 1024)
  await expect(reply.arrayBuffer()).rejects.toThrow()
})
