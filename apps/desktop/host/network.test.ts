/*
 * Holds two fetches to one set of expectations: the one made by createDesktopFetch and the one
 * createSessionFetch builds over an opener. A local HTTP server picks its behaviour by path: it
 * redirects, stays silent, sends a body without end, sends none, or echoes method, headers and
 * body as JSON. The opener here wraps Node's own client, so the session fetch runs without a
 * shell. The server is shared by the tests and so is closedEarly, which tells them that the
 * endless answer was closed.
 */
import {
  createServer,
  type IncomingMessage,
  request as openNodeRequest,
  type RequestListener,
  type Server,
} from 'node:http'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { openServer } from '#tests/support/open-server'
import { createDesktopFetch } from './network.ts'
import { createSessionFetch, type OpenRequest } from './session-fetch.ts'

let server: Server
let origin: string
let closedEarly = Promise.withResolvers<void>()

const answer: RequestListener = async (request, response) => {
  if (request.url === '/away')
    return response.writeHead(302, { location: '/', 'set-cookie': ['a=1', 'b=2'] }).end()
  // Never answered, so the request stays pending until its caller aborts it.
  if (request.url === '/silent') return
  if (request.url === '/endless') {
    // The resolver is taken when the request arrives, so a test that replaces closedEarly must do
    // so before it sends.
    response.on('close', closedEarly.resolve).write('first')
    return
  }
  if (request.url === '/empty') return response.writeHead(204).end()
  const { method, headers } = request
  response.end(JSON.stringify({ method, headers, body: await text(request) }))
}

beforeAll(async () => {
  server = createServer((request, response) => void answer(request, response))
  origin = await openServer(server)
})
afterAll(() => {
  // close() alone would wait for connections that are still open.
  server.closeAllConnections()
  server.close()
})

/** Node's client, with what Electron's does differently: it raises redirects, or fails on them. */
const openRequest: OpenRequest = ({ url, method, redirect }) => {
  const request = openNodeRequest(url, { method })
  // Bound before emit is replaced below; otherwise the replacement would call itself.
  const emit = request.emit.bind(request) as (event: string, ...args: unknown[]) => boolean
  request.emit = ((event: string, ...args: unknown[]) => {
    const { statusCode = 0, headers } = (args[0] ?? {}) as IncomingMessage
    // Only a response from 300 to 399 is held back from the listeners; with status 302 they see
    // "redirect" or "error" instead.
    if (event !== 'response' || statusCode < 300 || statusCode > 399) return emit(event, ...args)
    return redirect === 'manual'
      ? emit('redirect', statusCode, method, new URL(headers.location!, url).href, headers)
      : emit('error', new Error('Attempted to redirect, but redirect policy was "error"'))
  }) as typeof request.emit
  return request as never
}

describe.each([
  ['Node’s client', createDesktopFetch()],
  ['a network session', createSessionFetch(openRequest)],
])('over %s', (_, desktopFetch) => {
  test.each<[what: string, body: BodyInit, sent: string, type: string | undefined]>([
    [
      'a form',
      new URLSearchParams({ a: 'ü' }),
      'a=%C3%BC',
      'application/x-www-form-urlencoded;charset=UTF-8',
    ],
    ['a blob', new Blob(['x'], { type: 'image/png' }), 'x', 'image/png'],
    ['a view', new TextEncoder().encode('abc').subarray(1), 'bc', undefined],
  ])('sends %s with its own type', async (_, body, sent, type) => {
    // Were this length sent, the server would wait for 999 bytes where the encoded form has 8.
    // readRequest drops it, and the true length or chunking takes its place.
    const headers = { 'content-length': '999', cookie: 'own=1' }
    const response = await desktopFetch(`${origin}/`, { method: 'post', body, headers })
    const received = (await response.json()) as Record<'method' | 'body', string> & {
      headers: Record<string, string>
    }
    expect(received).toMatchObject({ method: 'POST', body: sent, headers: { cookie: 'own=1' } })
    expect(received.headers['content-type']).toBe(type)
  })

  test('sends a stream piece by piece', async () => {
    const body = new Blob(['long']).stream()
    const response = await desktopFetch(`${origin}/`, { method: 'POST', body })
    expect(await response.json()).toMatchObject({ body: 'long', headers: { 'transfer-encoding': 'chunked' } })
  })

  test('a redirect is an answer when asked for, and a failure otherwise', async () => {
    const response = await desktopFetch(new Request(`${origin}/away`), { redirect: 'manual' })
    expect(response.status).toBe(302)
    expect(response.headers.get('location')).toMatch(/\/$/)
    expect(response.headers.getSetCookie()).toEqual(['a=1', 'b=2'])
    // With no redirect mode given, readRequest settles on "error", so the 302 rejects.
    await expect(desktopFetch(`${origin}/away`)).rejects.toThrow()
  })

  test('an answer without a body has none', async () => {
    expect((await desktopFetch(`${origin}/empty`)).body).toBeNull()
    expect((await desktopFetch(origin, { method: 'HEAD' })).status).toBe(200)
  })

  test('refuses what it can not send', async () => {
    await expect(desktopFetch('file:///etc/hosts')).rejects.toThrow('请求地址无效')
    await expect(desktopFetch(origin, { body: 'x' })).rejects.toThrow(/GET\/HEAD/)
    await expect(desktopFetch(origin, { method: 'POST', body: {} as BodyInit })).rejects.toThrow(
      'Unsupported request body',
    )
  })

  test('stops when the caller does: before the answer, in its middle, and when nobody reads on', async () => {
    const controller = new AbortController()
    const { signal } = controller
    // Left unawaited, so the abort meets one request that has no headers yet; the next one already
    // has its headers and is reading its body.
    const waiting = desktopFetch(`${origin}/silent`, { signal })
    const reading = (await desktopFetch(`${origin}/endless`, { signal })).text()
    controller.abort(new Error('enough'))
    await expect(waiting).rejects.toThrow('enough')
    await expect(reading).rejects.toThrow('enough')
    // The signal has fired already and won't fire again, so this covers a check made before
    // sending.
    await expect(desktopFetch(origin, { signal })).rejects.toThrow('enough')

    // The abort above closes the first endless answer, which may settle the old promise. A fresh
    // one makes the wait below depend on cancel() alone.
    closedEarly = Promise.withResolvers()
    await (await desktopFetch(`${origin}/endless`)).body!.cancel()
    // If the cancelled body left the connection open, this would hang until the test times out.
    await closedEarly.promise
  })
})

test('a header with other than Latin letters arrives as its bytes', async () => {
  const echo = createSessionFetch(options => {
    const request = openRequest(options)
    // Registered before createSessionFetch adds its own listener, so the header is in place when
    // that one reads it. The character becomes the three bytes E5 B1 B1, each standing as one
    // Latin-1 character.
    request.on('response', response => (response.headers.title = '山'))
    return request
  })
  const { headers } = await echo(origin)
  expect(Buffer.from(headers.get('title')!, 'latin1').toString()).toBe('山')
})
