/*
 * Covers a body that fails before it is read, and the limit on text length.
 */
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { bodyStream, readLimitedResponseText } from './response-body.ts'

test('a body that breaks off unread ends no process, and tells whoever reads it later', async () => {
  const body = new ReadableStream({ start: controller => controller.error(new Error('broken off')) })
  const stream = bodyStream({ body })
  // By now the stream has failed with only the listener from `bodyStream` attached.
  await new Promise(resolve => stream.once('close', resolve))
  await expect(text(stream)).rejects.toThrow('broken off')
})

test('text is read up to its limit in characters', async () => {
  const tooLarge = () => new Error('too large')
  const read = (text: string) => readLimitedResponseText(new Response(text), { maxLength: 10, tooLarge })
  // Ten characters, but thirty bytes in UTF-8: a limit counted in bytes would refuse them.
  expect(await read('一二三四五六七八九十')).toBe('一二三四五六七八九十')
  await expect(read('一二三四五六七八九十一')).rejects.toThrow('too large')
})
