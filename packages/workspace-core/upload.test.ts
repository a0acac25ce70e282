/*
 * Sends uploads over real HTTP connections to a small server that pipes each request into
 * writeStream. The server turns the store's result or error into the response, so the tests see
 * statuses as a client would. They cover memory use, a refused upload on a connection that stays
 * open, and a client that disconnects.
 */
import { once } from 'node:events'
import { createServer, request } from 'node:http'
import { connect, type AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { useProject } from './testing/project.ts'

const project = useProject()
const MEGABYTE = Buffer.alloc(2 ** 20, 7)

/** A server that stores what it is sent, and answers with the store's words. */
async function startServer(maxBytes?: number) {
  const server = createServer(async (incoming, response) => {
    const write = { path: 'v.mp4', mime: 'video/mp4', stream: incoming, maxBytes }
    // A refusal is turned into an answer, and its status, such as 413, becomes the response's. A
    // result without a status is sent as 200.
    const answer = await project.files.writeStream(write).catch(error => error)
    response.writeHead(answer.status ?? 200).end(JSON.stringify(answer))
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => void server.close())
  return (server.address() as AddressInfo).port
}

async function upload(port: number, megabytes: number, afterEach?: () => void) {
  const outgoing = request({ host: '127.0.0.1', port, method: 'PUT' })
  // Listened for before the body is sent, as the answer may come while writing still goes on.
  const answered = once(outgoing, 'response').then(([response]) => response.resume().statusCode)
  for (let sent = 0; sent < megabytes; sent++) {
    // Client and server share this process, so chunks queued without waiting would count in the
    // memory measured.
    if (!outgoing.write(MEGABYTE)) await once(outgoing, 'drain')
    afterEach?.()
  }
  outgoing.end()
  return answered
}

test('an upload needs no more memory for being long', async () => {
  const port = await startServer()
  const before = process.memoryUsage().rss
  let peak = before
  const status = await upload(port, 400, () => (peak = Math.max(peak, process.memoryUsage().rss)))
  expect([status, (await project.files.stat('v.mp4')).size]).toEqual([200, 400 * 2 ** 20])
  expect((peak - before) / 2 ** 20).toBeLessThan(200)
})

test('a client whose upload is too long hears so, and can go on over the same connection', async () => {
  const socket = connect(await startServer(5 * 2 ** 20), '127.0.0.1')
  let heard = ''
  socket.setEncoding('utf8').on('data', text => (heard += text))
  const put = async (megabytes: number) => {
    // A raw socket keeps both requests on one connection. The second can only be parsed once the
    // refused body's 20 MB are out of the way.
    socket.write(`PUT / HTTP/1.1\r\nhost: local\r\ncontent-length: ${megabytes * 2 ** 20}\r\n\r\n`)
    for (let sent = 0; sent < megabytes; sent++) if (!socket.write(MEGABYTE)) await once(socket, 'drain')
  }
  await put(20)
  await expect.poll(() => heard).toContain('HTTP/1.1 413')
  await put(1)
  await expect.poll(() => heard).toContain('HTTP/1.1 200')
  socket.destroy()
  expect(await project.paths()).toEqual(['v.mp4'])
})

test('a client that leaves in the middle changes nothing', async () => {
  const socket = connect(await startServer(), '127.0.0.1')
  socket.write('PUT / HTTP/1.1\r\nhost: local\r\ncontent-length: 9999999\r\n\r\n')
  // Only 1,048,576 of the 9,999,999 announced bytes come, so the server is still waiting when the
  // socket closes.
  socket.write(MEGABYTE)
  // Leaving earlier would prove nothing, as there would be no partial content to clear away.
  await expect.poll(() => project.blobs()).toBe(1)
  socket.destroy()
  await expect.poll(() => project.blobs()).toBe(0)
  expect(await project.paths()).toEqual([])
})
