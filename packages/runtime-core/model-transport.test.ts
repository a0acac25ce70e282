/*
 * Checks which failures count as passing network trouble, and that the wrapped fetch rewords them
 * even when the body breaks after status 201 has arrived.
 */
import { expect, test } from 'vitest'
import { createModelTransportFetch, isTransientModelFailure } from './model-transport.ts'

/**
 * Only the code of the cause marks this one as transient; its message matches nothing.
 */
const reset = Object.assign(new Error('read failed'), { cause: { code: 'ECONNRESET' } })

test.each([
  [reset, true],
  ['fetch failed', true],
  [new Error('net::ERR_CONNECTION_RESET'), true],
  [new Error('net::ERR_ABORTED'), false],
  [new Error('500 Internal Server Error'), false],
  [undefined, false],
])('%o passes by itself: %s', (error, passes) => {
  expect(isTransientModelFailure(error)).toBe(passes)
})

test('a broken answer is a connection error, a cancelled one is not', async () => {
  const body = () =>
    new ReadableStream({
      start: controller => controller.enqueue(Buffer.from('begun')),
      pull: controller => controller.error(reset),
    })
  const request = createModelTransportFetch(async () => new Response(body(), { status: 201 }))
  const url = new URL('http://model.example')
  const response = await request(url, {})
  expect(response.status).toBe(201)
  await expect(response.text()).rejects.toThrow('Connection error. read failed')

  // The stub ignores the signal and breaks in the same way, so the aborted signal alone makes the
  // very same error object come back.
  const cancelled = await request(url, { signal: AbortSignal.abort() })
  await expect(cancelled.text()).rejects.toBe(reset)
})
