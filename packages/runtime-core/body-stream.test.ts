/*
 * Checks that `bodyStream` survives an error nobody hears and keeps it for a later reader.
 */
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { bodyStream } from './body-stream.ts'

test('a body that breaks off unread ends no process, and tells whoever reads it later', async () => {
  const body = new ReadableStream({ start: controller => controller.error(new Error('broken off')) })
  const stream = bodyStream({ body })
  // Waiting for the close puts the error before the reading.
  await new Promise(resolve => stream.once('close', resolve))
  await expect(text(stream)).rejects.toThrow('broken off')
})
