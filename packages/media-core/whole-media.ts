import { open } from 'node:fs/promises'

/**
 * Whether a picture or film goes on to its end. One that was cut off looks sound at its beginning, and shows half a
 * picture or nothing. What can't be told by its form counts as whole.
 */
export async function isWholeMedia(path: string, mime: string) {
  await using file = await open(path)
  const { size } = await file.stat()
  const read = async (position: number, length: number) => {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, Math.max(0, position))
    return buffer.subarray(0, bytesRead)
  }
  const ending = () => read(size - ENDING, ENDING)
  if (mime === 'image/png') return (await ending()).includes('IEND')
  if (mime === 'image/jpeg') return (await ending()).includes(Buffer.of(0xff, 0xd9))
  if (mime === 'image/webp') return (await read(4, 4)).readUInt32LE() + 8 <= size
  return !BOXED.includes(mime) || (await endsWithBox(read, size))
}

/** Some programs write a little after the end. */
const ENDING = 1024
const BOXED = ['image/avif', 'image/heic', 'image/heif', 'video/mp4', 'video/quicktime']

type Read = (position: number, length: number) => Promise<Buffer>

/** These files are a row of boxes, each of which begins with its length. */
async function endsWithBox(read: Read, size: number) {
  let position = 0
  while (position < size) {
    const head = await read(position, 16)
    if (head.length < 8) return false
    const length = head.readUInt32BE()
    if (length === 0) return true // to the end of the file
    if (length === 1 && head.length < 16) return false
    position += length === 1 ? Number(head.readBigUInt64BE(8)) : Math.max(8, length)
  }
  return position === size
}
