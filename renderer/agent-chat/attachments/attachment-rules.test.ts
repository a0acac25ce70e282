/*
 * Pins the size and type limits of attachments and the point where a paste turns into a file.
 */
import { expect, test } from 'vitest'
import { attachmentRefusal, textAttachmentFromPaste } from './attachment-rules.ts'

test.each([
  ['video/mp4', 100 * 2 ** 20, undefined],
  ['video/mp4', 100 * 2 ** 20 + 1, '附件不能为空且不能超过 100 MB'],
  ['text/plain', 400_001, '文本附件不能超过 400000 字节'],
  ['text/html', 1, '只支持图片、视频和纯文本文件'],
])('%s of %i bytes', (type, size, refusal) => expect(attachmentRefusal({ type, size })).toBe(refusal))

test('a paste becomes a file beyond 2,000 characters or 30 lines', () => {
  // A CRLF is one break: 29 make 30 lines and stay text, while 30 lone CRs make 31.
  const pastes = ['a'.repeat(2000), '\r\n'.repeat(29), 'a'.repeat(2001), '\r'.repeat(30)]
  expect(pastes.map(text => textAttachmentFromPaste(text)?.size)).toEqual([undefined, undefined, 2001, 30])
  expect(() => textAttachmentFromPaste('a'.repeat(100_001))).toThrow('100000')
})
