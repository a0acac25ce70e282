import type { IncomingMessage } from 'node:http'

type ConditionalRequest = Pick<IncomingMessage, 'method' | 'headers'>

/** The status that a request's conditions ask for in place of the usual answer. `etag` is the current content's. */
export function filePreconditionStatus(
  { method, headers }: ConditionalRequest,
  etag = '',
): 304 | 412 | undefined {
  const { 'if-match': expected, 'if-none-match': known } = headers
  if (expected !== undefined && expected.trim() !== '*') {
    if (!isStrong(etag) || !readEntityTags(expected).includes(etag)) return 412
  }
  if (known === undefined) return undefined
  const unchanged =
    known.trim() === '*' || (etag && readEntityTags(known).some(tag => opaque(tag) === opaque(etag)))
  if (!unchanged) return undefined
  return method === 'GET' || method === 'HEAD' ? 304 : 412
}

/** The bytes to send; `end` is the last of them. */
export type FileRange = { status: 200 | 206 | 416; start: number; end: number; length: number }

/** One range is honoured; lists of ranges and what can't be read get the whole file. */
export function fileRange({ method, headers }: ConditionalRequest, size: number, etag = ''): FileRange {
  const whole: FileRange = { status: 200, start: 0, end: size - 1, length: size }
  const { range = '', 'if-range': version } = headers
  const stale = version !== undefined && !(isStrong(etag) && String(version).trim() === etag)
  const [, first, last] = /^bytes=(\d*)-(\d*)$/i.exec(range) ?? []
  if (method !== 'GET' || stale || (!first && !last)) return whole
  if (first && last && BigInt(last) < BigInt(first)) return whole

  const start = first ? Number(first) : Math.max(0, size - Number(last))
  if (start >= size) return { status: 416, start: 0, end: -1, length: 0 }
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1
  return { status: 206, start, end, length: end - start + 1 }
}

const TAG = '(?:W/)?"[\\x21\\x23-\\x7e\\x80-\\xff]*"'
const TAG_LIST = new RegExp(`^[ \\t]*${TAG}(?:[ \\t]*,[ \\t]*${TAG})*[ \\t]*$`)

/** Nothing when any part of the list can't be read. */
function readEntityTags(list: string): string[] {
  return TAG_LIST.test(list) ? (list.match(new RegExp(TAG, 'g')) ?? []) : []
}

const isStrong = (etag: string) => etag.startsWith('"')
const opaque = (etag: string) => etag.replace(/^W\//, '')
