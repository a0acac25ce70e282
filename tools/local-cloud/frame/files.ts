import type { IncomingMessage, ServerResponse } from 'node:http'
import { serveFileContent } from '#runtime-core/http/serve-file'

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

/** Streams a file, or the one range of it that was asked for. */
export const sendFile = async (
  request: IncomingMessage,
  response: ServerResponse,
  { file, mime }: { file: string; mime: string },
) => void (await serveFileContent(request, response, { diskPath: file, mime }))
