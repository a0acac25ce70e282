import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs'

type SearchableText = { text: string } | { skipped: 'unreadable' | 'large' | 'binary' }

const MAX_BYTES = 2 * 1024 * 1024
const SNIPPET_LENGTH = 1000
const SNIPPET_LEAD = 160

/** Every file of a search is read into this. The one byte more shows a file that has grown too large. */
const buffer = Buffer.allocUnsafe(MAX_BYTES + 1)
const utf8 = new TextDecoder()
const BY_MARK = new Map([
  [0xfffe, new TextDecoder('utf-16le')],
  [0xfeff, new TextDecoder('utf-16be')],
])

/** A file's text, or why it isn't searched. */
export function readSearchableText(path: string): SearchableText {
  let file
  try {
    // a pipe that has taken the file's place would keep a plain open waiting
    file = openSync(path, constants.O_RDONLY | constants.O_NONBLOCK)
    const status = fstatSync(file)
    if (!status.isFile()) return { skipped: 'unreadable' }
    if (status.size > MAX_BYTES) return { skipped: 'large' }
    let size = 0
    for (let read; size <= MAX_BYTES && (read = readSync(file, buffer, size, buffer.length - size, null));)
      size += read
    return size > MAX_BYTES ? { skipped: 'large' } : decode(buffer.subarray(0, size))
  } catch {
    return { skipped: 'unreadable' }
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

function decode(bytes: Buffer): SearchableText {
  const text = bytes.length < 2 ? undefined : BY_MARK.get(bytes.readUInt16BE())?.decode(bytes)
  const binary = text === undefined ? bytes.subarray(0, 8192).includes(0) : text.slice(0, 4096).includes('\0')
  return binary ? { skipped: 'binary' } : { text: text ?? utf8.decode(bytes) }
}

/** The line of a match; of a long line the piece around it, in whole characters. */
export function snippetOf({ input: line, index, 0: matched }: RegExpExecArray) {
  const lead = Math.max(0, Math.min(SNIPPET_LEAD, SNIPPET_LENGTH - matched.length))
  const splitsPair = (at: number) => line.codePointAt(at - 1)! > 0xffff
  let start = Math.max(0, Math.min(index - lead, line.length - SNIPPET_LENGTH))
  let end = Math.min(line.length, start + SNIPPET_LENGTH)
  if (splitsPair(start)) start--
  if (splitsPair(end)) end++
  return `${start ? '…' : ''}${line.slice(start, end)}${end < line.length ? '…' : ''}`
}
