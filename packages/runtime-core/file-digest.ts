import { createHash, type BinaryToTextEncoding } from 'node:crypto'
import { open } from 'node:fs/promises'

/**
 * Of a whole file, however large it is. Read through one buffer: a stream's pieces would pile up until the next
 * collection.
 */
export async function fileDigest(
  path: string,
  algorithm: 'sha256' | 'sha512',
  encoding: BinaryToTextEncoding,
) {
  const hash = createHash(algorithm)
  await using file = await open(path)
  const buffer = Buffer.allocUnsafe(1024 * 1024)
  for (let read; (read = (await file.read(buffer)).bytesRead);) hash.update(buffer.subarray(0, read))
  return hash.digest(encoding)
}
