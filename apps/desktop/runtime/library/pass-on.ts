import type { ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import type { WebTools } from '#agent-core/web/web-tools'
import { failure } from '#contracts/errors'
import { fileContentHeaders, forwardedFileHeaders } from '#runtime-core/http/file-headers'
import { bodyStream, discardBody, limitedBody } from '#runtime-core/http/response-body'

const LARGEST_IMAGE = 200 * 1024 * 1024

/** Streams another server's file to the page. A failure is never kept: the next try may find the file. */
export async function passOn(file: Response, response: ServerResponse, { keep = true } = {}) {
  response.writeHead(file.status, {
    'cache-control': 'public, max-age=3600',
    ...forwardedFileHeaders(file),
    ...(!(keep && file.ok) && { 'cache-control': 'no-store' }),
  })
  if (file.body) await pipeline(bodyStream(file), response)
  else response.end()
}

/** A picture of the public web, which the page may show but not read by itself. */
export async function passOnImage(
  web: Pick<WebTools, 'fetchPublicResponse'>,
  address: string | null,
  response: ServerResponse,
  signal?: AbortSignal,
) {
  const { response: image } = await web.fetchPublicResponse(address, {
    signal,
    headers: { accept: 'image/*' },
  })
  const type = image.headers.get('content-type') ?? ''
  const isImage = image.ok && /^image\//i.test(type)
  const body = isImage && (await limitedBody(image, LARGEST_IMAGE, tooLarge))
  if (!body) {
    await discardBody(image)
    throw failure('参考图无法读取', 502)
  }
  response.writeHead(200, { 'content-type': type, 'cache-control': 'no-store', ...fileContentHeaders(type) })
  await pipeline(bodyStream({ body }), response)
}

const tooLarge = () => failure('单个文件不能超过 200MB', 413)
