import { Readable } from 'node:stream'
import type { ReadableStream } from 'node:stream/web'

/**
 * The body of a reply as a stream of Node. It can break off while nobody reads it: before its reader has begun, or
 * after `pipeline` has refused a destination that was closed already. Unheard, that error would end the process; a
 * reader still gets it.
 */
export function bodyStream({ body }: Pick<Response, 'body'>) {
  return Readable.fromWeb(body as ReadableStream).on('error', () => undefined)
}
