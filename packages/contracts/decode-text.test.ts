/*
 * Checks that decodeText gets the same string back from differently encoded bytes, still reads
 * UTF-8 that is cut or damaged, and throws for binary data. One mostly Chinese and one Spanish
 * sample serve most cases.
 */
import { expect, test } from 'vitest'
import { decodeText } from './decode-text.ts'

/**
 * In UTF-16 the seven ASCII signs have an empty high byte, but 一 (U+4E00) has an empty low one:
 * the order is found by 7 to 1.
 */
const script = '第一幕\r\n灯塔，暴风雨之夜。守塔人点亮灯：“有船来了！” 3 秒\r\n'
const spanish = 'El niño está aquí. ¿Dónde está el faro? Señor López, mañana.'
const utf16 = (text: string) => Buffer.from(text, 'utf16le')
const base64 = (text: string) => Buffer.from(text, 'base64')

test.each([
  [
    'GBK',
    base64('tdrSu8S7DQq1xsv+o6yxqbfn0+rWrtK5oaPK2Mv+yMu148HBtcajuqGw09C0rMC0wcujoaGxIDMgw+sNCg=='),
    script,
  ],
  [
    'GBK with the signs of Taiwan',
    base64('n/TL/qOssanvTNPq1q7SuaGj83fynsVjkfKEoaOs6lDstoPJy9K0rKGj'),
    '燈塔，暴風雨之夜。體驗與戲劇，關於兩艘船。',
  ],
  ['UTF-8', Buffer.from(script), script],
  ['UTF-8 with a mark', Buffer.from(`\ufeff${script}`), script],
  ['UTF-16', utf16(script), script],
  ['UTF-16 with a mark', utf16(`\ufeff${script}`), script],
  ['UTF-16 in the other order', utf16(script).swap16(), script],
  ['UTF-16 in the other order, with a mark', utf16(`\ufeff${script}`).swap16(), script],
  ['Latin letters in UTF-16', utf16(spanish), spanish],
  ['Latin-1', Buffer.from(spanish, 'latin1'), spanish],
  ['Latin-1 with pairs', Buffer.from('Informação e atenção', 'latin1'), 'Informação e atenção'],
  ['Latin-1 that ends in é', Buffer.from('Café', 'latin1'), 'Café'],
  ['nothing', Buffer.from(''), ''],
])('%s', (_, bytes, text) => expect(decodeText(bytes)).toBe(text))

test('a text that is cut within a character keeps all others', () => {
  const bytes = Buffer.from(script)
  // Starts 1 and 2 lie within 第; some ends lie within 秒 or ”.
  for (let from = 0; from < 4; from++)
    for (let to = bytes.length; to > bytes.length - 12; to--) {
      const piece = decodeText(bytes.subarray(from, to))
      expect(script).toContain(piece)
      // Each end loses at most two bytes of a three-byte sign, four together.
      expect(Buffer.byteLength(piece)).toBeGreaterThan(to - from - 5)
    }
})

test('a damaged byte costs a text no other letter', () => {
  const bytes = Buffer.from(script)
  bytes[30] = 0xff
  const [before, after] = decodeText(bytes).split(/\ufffd+/)
  expect(script.startsWith(before!) && script.endsWith(after!)).toBe(true)
  expect(before!.length + after!.length).toBe(script.length - 1)
})

test('what is no text says so', () => {
  const picture = base64('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJ')
  expect(() => decodeText(picture)).toThrow('不是文本')
})
