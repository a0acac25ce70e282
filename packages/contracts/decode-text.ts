import { failure } from '#contracts/errors'

/**
 * The text of a file as programs have saved it: with a byte order mark, in UTF-8 or UTF-16, as Chinese systems do it
 * (GB18030), or as Western ones do. Its first or last character may be cut. Fails for what is no text.
 */
export function decodeText(bytes: Uint8Array) {
  const mark = MARKS.find(({ signs }) => signs.every((sign, at) => bytes[at] === sign))
  if (mark) return new TextDecoder(mark.encoding).decode(bytes)

  // in UTF-16, spaces, line ends and Latin letters have an empty half, and show by it which half comes first
  const empty = [0, 0] as [number, number]
  for (const [at, byte] of bytes.entries()) if (!byte) empty[at % 2]!++
  const [first, second] = empty
  const text = first + second < bytes.length / 4 || !bytes.length ? asUtf8(bytes) : undefined
  if (text !== undefined) return text

  const wide = first < second ? 'utf-16le' : 'utf-16be'
  const narrow = isChinese(bytes) ? 'gb18030' : 'windows-1252'
  const guess = new TextDecoder(first === second ? narrow : wide).decode(bytes)
  if (/[\0-\x08\x0e-\x19]/.test(guess)) throw failure('这个文件不是文本，无法读取')
  return guess
}

const MARKS = [
  { signs: [0xef, 0xbb, 0xbf], encoding: 'utf-8' },
  { signs: [0xff, 0xfe], encoding: 'utf-16le' },
  { signs: [0xfe, 0xff], encoding: 'utf-16be' },
]

function asUtf8(bytes: Uint8Array) {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    // a piece of a longer file, cut within a character, or a text with some damage: most of it can still be read
    const text = new TextDecoder().decode(bytes)
    const breaks = text.match(/\ufffd+/g)!.length
    const readable = text.match(/[^\0-\x7f\ufffd]/gu)?.length ?? 0
    return readable >= 8 * breaks ? text.replace(/^\ufffd+|\ufffd+$/g, '') : undefined
  }
}

/** Most Chinese signs are pairs of high bytes; in Western words, one or two of them stand among letters. */
function isChinese(bytes: Uint8Array) {
  const isLetter = (at: number) => (bytes[at]! | 0x20) >= 0x61 && (bytes[at]! | 0x20) <= 0x7a
  const isMark = (at: number) => bytes[at]! <= 0xa3 // "，" and "、" also stand between letters
  let chinese = 0
  let western = 0
  for (let at = 0; at < bytes.length; at++) {
    if (bytes[at]! < 0x80) continue
    const isPair = bytes[at + 1]! >= 0x80 && (isMark(at) || !(isLetter(at - 1) && isLetter(at + 2)))
    if (isPair) chinese++
    else western++
    at++
  }
  return chinese > 0 && chinese >= western
}
