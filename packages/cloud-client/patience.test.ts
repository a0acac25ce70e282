/*
 * Runs the patient fetch against a real HTTP server on this machine, with a patience of 300 ms
 * instead of the path's own. The routes differ in when they fall silent: before the headers,
 * between pieces or after the first one. The last test checks the table of patience by path
 * without any request.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { ReadableStream } from 'node:stream/web'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openServer } from '#tests/support/open-server'
import { fetchPatiently, patienceWith } from './patience.ts'

const routes: Record<string, (request: IncomingMessage, response: ServerResponse) => unknown> = {
  '/silent': () => {},
  // Six pieces 100 ms apart take about 600 ms, twice the patience, while no single gap comes near
  // it.
  async '/slow'(_, response) {
    for (let piece = 0; piece < 6; piece++) {
      response.write(`${piece}`)
      await pause(100)
    }
    response.end()
  },
  '/stalled': (_, response) => response.write('0'),
  '/echo': (request, response) => void request.pipe(response),
}
const server = createServer((request, response) => void routes[request.url!]!(request, response))
let origin = ''
beforeAll(async () => void (origin = await openServer(server)))
// The silent and stalled routes never end their responses, so their connections are cut before the
// server closes.
afterAll(() => {
  server.closeAllConnections()
  server.close()
})

const ask = (path: string, init: { method?: string; body?: BodyInit } = {}) => {
  const url = new URL(path, origin)
  // This signal never aborts; it is there to show that a caller's signal doesn't displace the time
  // limit.
  const signals = [new AbortController().signal]
  return fetchPatiently((to, request) => fetch(to, request), url, { ...init, signals }, 300)
}
const outOfPatience = { name: 'TimeoutError' }

test('a request ends when nothing has moved for too long, whatever signal its caller has', async () => {
  await expect(ask('/silent')).rejects.toMatchObject(outOfPatience)
  // Here the headers and "0" arrive, so the fetch itself succeeds and the timeout has to come from
  // reading the body.
  await expect(ask('/stalled').then(reply => reply.text())).rejects.toMatchObject(outOfPatience)
})

test('what moves slowly goes on, and a reader may pause', async () => {
  const reply = await ask('/slow')
  // Longer than the 300 ms allowed, but nobody is reading yet, so the timer must be at rest.
  await pause(400)
  expect(await reply.text()).toBe('012345')
  const pieces = async function* () {
    for (const piece of '012345') {
      await pause(100)
      yield Buffer.from(piece)
    }
  }
  // The upload also takes about 600 ms; each piece sent has to start the wait anew.
  const body = ReadableStream.from(pieces()) as BodyInit
  expect(await (await ask('/echo', { method: 'POST', body })).text()).toBe('012345')
})

// The cancel path also fits the 60-second pattern for generations, so its 15 seconds depend on the
// order of the table. The ledger fits no pattern and gets the default of 120.
test.each([
  ['/api/imagine/session', 20],
  ['/api/imagine/generation/x/cancel', 15],
  ['/api/imagine/desktop/results/x', 60],
  ['/api/imagine/desktop/model/responses', 600],
  ['/api/imagine/ledger', 120],
])('the cloud has its time for %s', (path, seconds) => expect(patienceWith(path)).toBe(seconds * 1000))
