import { createHash, type BinaryToTextEncoding } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'

/** Of a whole file, however large it is. */
export async function fileDigest(
  path: string,
  algorithm: 'sha256' | 'sha512',
  encoding: BinaryToTextEncoding,
) {
  const hash = createHash(algorithm)
  await pipeline(createReadStream(path), hash)
  return hash.digest(encoding)
}
