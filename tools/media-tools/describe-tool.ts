/*
 * Streams a gzipped program from a server through gunzip and answers its entry for the list,
 * keeping nothing on disk.
 */
import { createHash } from 'node:crypto'
import { Readable } from 'node:stream'
import type { ReadableStream } from 'node:stream/web'
import { createGunzip } from 'node:zlib'
import type { MediaToolEntry } from '#adapters/media/media-tools'

/** Downloads a gzipped program and notes what an installation must find in it. */
export async function describeTool(origin: string, url: string, name: string): Promise<MediaToolEntry> {
  // A redirect fails, so the noted url is the one that gave the bytes.
  const reply = await fetch(origin + url, { redirect: 'error' })
  if (!reply.ok || !reply.body) throw new Error(`${origin}${url} answered ${reply.status}`)
  const hash = createHash('sha256')
  // Size and hash are those of the unpacked program.
  let size = 0
  for await (const chunk of Readable.fromWeb(reply.body as ReadableStream).pipe(createGunzip())) {
    hash.update(chunk)
    size += chunk.length
  }
  return { name, url, size, sha256: hash.digest('hex') }
}
