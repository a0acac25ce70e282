/*
 * Checks a requested range against the content's size, then returns that slice along with the full
 * size, from memory when the entry has no disk path and from the file otherwise. One inner check
 * serves both sources, so their limits and errors agree.
 */
import { open } from 'node:fs/promises'
import { failure } from '#contracts/errors'
import type { WorkspaceFileEntry } from './file-types.ts'
import { READ_PLAIN_FILE } from './media-root.ts'

export type ReadRange = { offset?: number; limit: number; maxSize?: number }

/** Reads a part of a located file, for callers that must not load the whole of it. */
export async function readWorkspaceRange(
  { diskPath, bytes }: Pick<WorkspaceFileEntry, 'diskPath' | 'bytes'>,
  { offset = 0, limit, maxSize = Infinity }: ReadRange,
): Promise<{ size: number; bytes: Buffer }> {
  if (![offset, limit].every(value => Number.isSafeInteger(value) && value >= 0))
    throw failure('读取位置或长度无效')
  const lengthWithin = (size: number) => {
    if (size > maxSize) throw failure('文件超过允许的读取大小', 413)
    if (offset > size) throw failure('读取偏移必须是文件范围内的非负整数字节位置')
    // Size 5, offset 4 and limit 9 give 1, the single byte left.
    return Math.min(limit, size - offset)
  }
  if (!diskPath) {
    const content = bytes ?? Buffer.alloc(0)
    return { size: content.length, bytes: content.subarray(offset, offset + lengthWithin(content.length)) }
  }
  const file = await open(diskPath, READ_PLAIN_FILE)
  try {
    const status = await file.stat()
    if (!status.isFile()) throw failure('读取目标不是普通文件')
    const content = Buffer.alloc(lengthWithin(status.size))
    // One read may return fewer bytes than asked for, so the next goes on from where it ended.
    // Zero means that the file has become shorter since `stat`.
    for (let read = 0; read < content.length;) {
      const { bytesRead } = await file.read(content, read, content.length - read, offset + read)
      if (!bytesRead) throw failure('文件读取不完整，请重新读取', 409)
      read += bytesRead
    }
    return { size: status.size, bytes: content }
  } finally {
    await file.close()
  }
}
