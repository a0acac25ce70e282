import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import { IncomingMessage } from 'node:http'
import { finished, Transform, type Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { failure } from '#contracts/errors'

/** A complete file under a temporary name, already on disk. */
export type StagedFile = { path: string; size: number; sha256: string }

export type StreamOptions = { signal?: AbortSignal; maxBytes?: number; mode?: number }

/**
 * Streams into a temporary file beside `path` and lends it to `commit`, which links, copies or moves the bytes to
 * their place. Memory stays flat however long the stream is.
 */
export async function withStreamedMedia<Result>(
  stream: Readable,
  { path, ...options }: StreamOptions & { path: string },
  commit: (file: StagedFile) => Promise<Result>,
) {
  const temporary = `${path}.import-${crypto.randomUUID()}`
  try {
    return await commit(await receiveFile(stream, temporary, options))
  } finally {
    await rm(temporary, { force: true })
  }
}

/** Writes a stream to a new file, counting and hashing what passes. */
export async function receiveFile(
  stream: Readable,
  path: string,
  { signal, maxBytes = Infinity, mode = 0o600 }: StreamOptions = {},
): Promise<StagedFile> {
  const hash = createHash('sha256')
  let size = 0
  const meter = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      size += chunk.length
      if (size > maxBytes) return done(failure('单个文件不能超过 200MB', 413))
      hash.update(chunk)
      done(null, chunk)
    },
  })
  // A pipeline would destroy its source, and with a request the connection that still has to answer.
  const unwatch = finished(stream, { writable: false }, error => error && meter.destroy(error))
  try {
    signal?.throwIfAborted()
    stream.pipe(meter)
    await pipeline(meter, createWriteStream(path, { flags: 'wx', mode, flush: true }), { signal })
    return { path, size, sha256: hash.digest('hex') }
  } catch (error) {
    stream.unpipe(meter) // which also pauses the stream
    abandonStream(stream)
    throw signal?.aborted ? signal.reason : error
  } finally {
    unwatch()
  }
}

/** The rest of a request's body is read away, so that its connection can carry the answer. */
export function abandonStream(stream: Readable) {
  stream.on('error', () => undefined)
  if (!(stream instanceof IncomingMessage)) stream.destroy()
  else if (!stream.destroyed) stream.resume()
}
