import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { Clock } from './clock.ts'

export type FeedAccess = { fetch: typeof fetch; clock: Clock }

/** An answer of the feed whose body is still to come. */
export type UpdateStream = {
  /** The body's length, where the server gives it. */
  length: number | null
  /** Fails with `tooLate` when nothing comes for so long. */
  chunks(silence: number, tooLate: string): AsyncGenerator<Uint8Array>
}

/**
 * What comes from a feed is run as the next version, and its digest comes the same way: so every address that leads
 * there is encrypted, but for a feed on this very machine.
 */
export function assertSafeFeed(address: string | URL) {
  const url = URL.parse(address)
  const local = /^(localhost|127(\.\d+){3}|\[::1\])$/.test(url?.hostname ?? '')
  if (!url || !(url.protocol === 'https:' || (url.protocol === 'http:' && local)))
    throw failure('更新源地址不安全')
  return url
}

/** Opens a file of the feed, wherever it has moved. */
export async function openUpdateStream(
  access: FeedAccess,
  address: string,
  redirects = 5,
): Promise<UpdateStream> {
  const url = assertSafeFeed(address)
  const connection = new AbortController()
  const calmDown = access.clock(30_000, () => connection.abort(failure('更新源连接超时', 504)))
  const response = await access
    .fetch(url, { redirect: 'manual', headers: { 'accept-encoding': 'identity' }, signal: connection.signal })
    .finally(calmDown)

  const { status, headers, body } = response
  const location = status >= 300 && status < 400 && headers.get('location')
  if (location || status !== 200) {
    await body?.cancel()
    if (!location) throw failure(msg`更新源返回状态 ${status}`, 502)
    if (redirects === 0) throw failure('更新源重定向过多', 502)
    return openUpdateStream(access, new URL(location, url).href, redirects - 1)
  }
  return {
    length: Number(headers.get('content-length')) || null,
    async *chunks(silence, tooLate) {
      const wait = () => access.clock(silence, () => connection.abort(failure(tooLate, 504)))
      let stopWaiting = wait()
      try {
        for await (const chunk of body ?? []) {
          stopWaiting()
          yield chunk
          stopWaiting = wait()
        }
      } finally {
        stopWaiting()
        connection.abort()
      }
    },
  }
}

/** In bytes; what is longer is no text of the feed, and may have no end. */
const LONGEST_TEXT = 4 * 1024 * 1024

/** A small text of the feed, whole. */
export async function fetchFeedText(access: FeedAccess, address: string) {
  const { chunks } = await openUpdateStream(access, address)
  const pieces: Uint8Array[] = []
  let size = 0
  for await (const piece of chunks(30_000, '更新源读取超时')) {
    size += piece.length
    if (size > LONGEST_TEXT) throw failure('更新源的内容过大', 502)
    pieces.push(piece)
  }
  return Buffer.concat(pieces).toString('utf8')
}
