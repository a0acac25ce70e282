import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createDesktopFetch } from './network.ts'

const desktopFetch = createDesktopFetch()
let server: Server
let origin: string

const answer: RequestListener = async (request, response) => {
  if (request.url === '/away')
    return response.writeHead(302, { location: '/', 'set-cookie': ['a=1', 'b=2'] }).end()
  if (request.url === '/silent') return
  const { method, headers } = request
  response.end(JSON.stringify({ method, headers, body: await text(request) }))
}

beforeAll(async () => {
  server = createServer((request, response) => void answer(request, response))
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => {
  server.closeAllConnections()
  server.close()
})

test.each<[what: string, body: BodyInit, sent: string, type: string | undefined]>([
  ['a form', new URLSearchParams({ a: 'ü' }), 'a=%C3%BC', 'application/x-www-form-urlencoded;charset=UTF-8'],
  ['a blob', new Blob(['x'], { type: 'image/png' }), 'x', 'image/png'],
  ['a view', new TextEncoder().encode('abc').subarray(1), 'bc', undefined],
  ['a stream', new Blob(['long']).stream(), 'long', undefined],
])('sends %s with its own type', async (_, body, sent, type) => {
  const headers = { 'content-length': '999', cookie: 'own=1' }
  const response = await desktopFetch(`${origin}/`, { method: 'post', body, headers })
  const received = (await response.json()) as {
    method: string
    body: string
    headers: Record<string, string>
  }
  expect(received).toMatchObject({ method: 'POST', body: sent, headers: { cookie: 'own=1' } })
  expect(received.headers['content-type']).toBe(type)
})

test('a redirect is an answer when asked for, and a failure otherwise', async () => {
  const response = await desktopFetch(new Request(`${origin}/away`), { redirect: 'manual' })
  expect(response.status).toBe(302)
  expect(response.headers.get('location')).toBe('/')
  expect(response.headers.getSetCookie()).toEqual(['a=1', 'b=2'])
  await expect(desktopFetch(`${origin}/away`)).rejects.toThrow()
})

test('refuses what it can not send, and stops when the caller does', async () => {
  await expect(desktopFetch('file:///etc/hosts')).rejects.toThrow('请求地址无效')
  await expect(desktopFetch(origin, { body: 'x' })).rejects.toThrow(/GET\/HEAD/)
  await expect(desktopFetch(origin, { method: 'POST', body: {} as BodyInit })).rejects.toThrow(
    'Unsupported request body',
  )
  const controller = new AbortController()
  const waiting = desktopFetch(`${origin}/silent`, { signal: controller.signal })
  controller.abort(new Error('enough'))
  await expect(waiting).rejects.toThrow('enough')
})
