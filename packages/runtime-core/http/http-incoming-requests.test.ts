/*
 * Drives the request registry over real connections: each test takes one request from a throwaway
 * local server, registers it or reads its body, then lets the client leave, the response end or
 * the registry stop. `receive` hands over both ends of the exchange unanswered, so the test
 * decides the order of events. The servers gather in `stops` and are closed after each test.
 */
import { once } from 'node:events'
import { type IncomingMessage, type ServerResponse, createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test } from 'vitest'
import { HttpIncomingRequests, incomingRequestSignal } from './http-incoming-requests.ts'
import { readBytesRequest } from './request-body.ts'
import { withRequestSignal } from './request-signal.ts'

const stops: Array<() => void> = []
// `splice(0)` empties the list as it hands out the functions, so no server is closed again after a
// later test.
afterEach(() => stops.splice(0).forEach(stop => stop()))

/** One request on its way, whose client can leave. */
async function receive(init: RequestInit = {}) {
  const server = createServer().listen(0, '127.0.0.1')
  // `close` alone would leave open the connections whose request a test never answered.
  stops.push(() => void server.close().closeAllConnections())
  await once(server, 'listening')
  const client = new AbortController()
  const { port } = server.address() as AddressInfo
  const reply = fetch(`http://127.0.0.1:${port}`, { ...init, signal: client.signal })
  // A client that leaves makes the fetch reject, often with nobody waiting for it. This handler
  // keeps that from being an unhandled rejection; `reply` itself still rejects.
  reply.catch(() => undefined)
  const [request, response] = (await once(server, 'request')) as [IncomingMessage, ServerResponse]
  return { request, response, reply, leave: () => client.abort() }
}

test('a client that leaves ends only what was done for it', async () => {
  const { request, response, leave } = await receive()
  const { signal, clientSignal } = new HttpIncomingRequests().begin(request, response)
  const work = withRequestSignal(request, response, signal, async mine => {
    // Leaving from inside the work matters: were the client gone earlier, `withRequestSignal`
    // would throw without calling it.
    leave()
    await once(mine, 'abort')
    return 'ended'
  })
  expect(await work).toBe('ended')
  expect(clientSignal.reason).toMatchObject({ code: 'CLIENT_DISCONNECTED' })
  expect(signal.aborted).toBe(false)
})

test('a client that got its answer has not left', async () => {
  const { request, response, reply } = await receive()
  const registration = new HttpIncomingRequests().begin(request, response)
  const { clientSignal } = registration
  response.end('answer')
  await (await reply).text()
  registration.finish()
  expect(clientSignal.aborted).toBe(false)
})

test('stopping one registry aborts a request that two have taken, and waits until it is answered', async () => {
  const { request, response } = await receive()
  const [frame, routes] = [new HttpIncomingRequests(), new HttpIncomingRequests({ unavailable: '正在关闭' })]
  frame.begin(request, response)
  // This joins the signal from `frame` with its own and stores the result for the request, so
  // stopping `routes` alone shows in `incomingRequestSignal`.
  const registration = routes.begin(request, response)

  const stopped = routes.stop()
  expect(routes.stop()).toBe(stopped)
  expect(incomingRequestSignal(request)!.reason).toMatchObject({ status: 503, message: '正在关闭' })
  expect(() => routes.begin(request, response)).toThrow('正在关闭')
  registration.finish()
  // The handler is done but the response is still open, so the entry is released only when the
  // response closes.
  expect(await Promise.race([stopped, 'waiting'])).toBe('waiting')
  response.end()
  await stopped
})

test('an upload that breaks off is no body', async () => {
  // Ten bytes arrive and the stream never closes, so the upload stays unfinished until the client
  // leaves.
  const upload = new ReadableStream({ start: pieces => pieces.enqueue(new Uint8Array(10)) })
  const { request, leave } = await receive({ method: 'POST', body: upload, duplex: 'half' } as RequestInit)
  // The expectation comes before `leave`, so the rejection already has a handler when it happens.
  const body = expect(readBytesRequest(request)).rejects.toMatchObject({ status: 499 })
  leave()
  await body
})
