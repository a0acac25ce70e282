import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { failure } from '#contracts/errors'

/** What each kind of file that the service makes or takes is called. */
export const mediaTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  webp: 'image/webp',
  mp4: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  json: 'application/json',
  m3u8: 'application/vnd.apple.mpegurl',
  ts: 'video/mp2t',
}

type FileReply = { file: string; mime: string; headers?: Record<string, string> }

/** Streams a file, or the one range of it that was asked for. */
export async function sendFile(
  request: IncomingMessage,
  response: ServerResponse,
  { file, mime, headers }: FileReply,
) {
  const size = await stat(file).then(
    found => found.size,
    () => {
      throw failure('请求的内容不存在', 404)
    },
  )
  const range = parseRange(request.headers.range, size)
  const common = { 'accept-ranges': 'bytes', 'content-type': mime, ...headers }
  if (range === 'unsatisfiable') {
    response.writeHead(416, { ...common, 'content-range': `bytes */${size}`, 'content-length': 0 }).end()
    return
  }
  const { start, end } = range ?? { start: 0, end: size - 1 }
  response.writeHead(range ? 206 : 200, {
    ...common,
    ...(range && { 'content-range': `bytes ${start}-${end}/${size}` }),
    'content-length': end - start + 1,
  })
  if (request.method === 'HEAD' || size === 0) response.end()
  else await pipeline(createReadStream(file, { start, end }), response)
}

/** Null for no range, and for the forms that a server may pass over. */
function parseRange(header: string | undefined, size: number) {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? []
  if (!first && !last) return null
  const start = first ? Number(first) : Math.max(0, size - Number(last))
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1
  return start > end ? ('unsatisfiable' as const) : { start, end }
}
