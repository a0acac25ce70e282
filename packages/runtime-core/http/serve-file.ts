import { constants } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { failure } from '#contracts/errors'
import { filePreconditionStatus, fileRange } from './file-conditions.ts'
import { fileContentHeaders } from './file-headers.ts'

export type ServedFile = {
  diskPath?: string | null
  /** The content, where there is no path. */
  bytes?: Uint8Array | null
  mime: string
  /** What the file's length must be; another file has taken its place when it isn't. */
  size?: number
}

export type ServeFileOptions = { headers?: OutgoingHttpHeaders; etag?: string }

/** Node's own 64 KiB cost twice the time for a large file. */
const PIECE = 512 * 1024

/**
 * Answers with a file, or the part of it that the request asks for. False when the path holds no regular file, and
 * nothing was sent.
 */
export async function serveFileContent(
  request: IncomingMessage,
  response: ServerResponse,
  { diskPath, bytes, mime, size: expected }: ServedFile,
  { headers, etag = '' }: ServeFileOptions = {},
): Promise<boolean> {
  await using file = diskPath ? await openFile(diskPath) : undefined
  const status = await file?.stat()
  if (status && !status.isFile()) return false
  if (status && expected !== undefined && status.size !== expected)
    throw failure('文件已更新，请刷新后重试', 409)
  const size = status ? status.size : bytes?.byteLength
  if (size === undefined) throw failure('文件不存在', 404)
  if (!Number.isSafeInteger(size)) throw failure('无法读取文件大小', 409)
  if (response.destroyed || response.writableEnded) return true

  const head = {
    ...headers,
    'content-type': mime,
    ...fileContentHeaders(mime),
    'accept-ranges': 'bytes',
    ...(etag && { etag }),
  }
  const refusal = filePreconditionStatus(request, etag)
  if (refusal) {
    response.writeHead(refusal, refusal === 412 ? { ...head, 'content-length': 0 } : head).end()
    return true
  }
  const { status: answer, start, end, length } = fileRange(request, size, etag)
  response.writeHead(answer, {
    ...head,
    'content-length': length,
    ...(answer === 206 && { 'content-range': `bytes ${start}-${end}/${size}` }),
    ...(answer === 416 && { 'content-range': `bytes */${size}` }),
  })
  if (request.method === 'HEAD' || !length) response.end()
  else if (file) await pipeline(readExactly(file, start, length), response)
  else response.end(bytes!.subarray(start, end + 1))
  return true
}

/** A file that shrinks meanwhile breaks the reply off: it must not look complete. */
async function* readExactly(file: FileHandle, start: number, length: number) {
  let read = 0
  const stream = file.createReadStream({
    start,
    end: start + length - 1,
    highWaterMark: PIECE,
    autoClose: false,
  })
  for await (const piece of stream as AsyncIterable<Buffer>) {
    read += piece.length
    yield piece
  }
  if (read !== length) throw new Error('File changed while reading')
}

async function openFile(path: string) {
  try {
    // a pipe without a writer must not hold us up
    return await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  } catch (error) {
    if (!['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
    throw failure('文件不存在', 404, { cause: error })
  }
}
