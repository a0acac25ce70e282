/*
 * Hashes a file in chunks of one mebibyte, so memory stays flat, and counts its bytes; `Staging`
 * names a copy by this, not by its source.
 */
import { createHash } from 'node:crypto'
import { open } from 'node:fs/promises'
import { READ_PLAIN_FILE } from '#workspace-core/media-root'

/** What a file on disk really holds. */
export async function hashFile(path: string) {
  const file = await open(path, READ_PLAIN_FILE)
  const hash = createHash('sha256')
  let size = 0
  for await (const chunk of file.createReadStream({ highWaterMark: 1024 * 1024 }) as AsyncIterable<Buffer>) {
    hash.update(chunk)
    size += chunk.length
  }
  return { size, sha256: hash.digest('hex') }
}
