import { Readable } from 'node:stream'
import type { ReadableStream as NodeStream } from 'node:stream/web'
import { untilAborted } from '#contracts/until-aborted'

type Body = Pick<Response, 'body'>

/**
 * The body of a reply as a stream of Node. It can break off while nobody reads it: before its reader has begun, or
 * after `pipeline` has refused a destination that was closed already. Unheard, that error would end the process; a
 * reader still gets it.
 */
export function bodyStream({ body }: Body) {
  return Readable.fromWeb(body as NodeStream).on('error', () => undefined)
}

/** A body that nobody wants may fail as it likes. */
export const discardBody = async ({ body }: Body) => body?.cancel().catch(() => {})

/** The response, whose body fails with the error that `name` makes of what went wrong. */
export function nameBodyErrors(response: Response, name: (error: unknown) => unknown) {
  if (!response.body) return response
  const reader = response.body.getReader()
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        try {
          const { done, value } = await reader.read()
          if (done) controller.close()
          else controller.enqueue(value)
        } catch (error) {
          controller.error(name(error))
        }
      },
      cancel: reason => reader.cancel(reason),
    },
    { highWaterMark: 0 },
  )
  return new Response(body, response)
}

/** Reads the first bytes of a body, to see what it is. They are still in the body that this gives. */
export async function openBody({ body }: Body, length: number) {
  const reader = body!.getReader()
  let beginning = Buffer.alloc(0)
  for (let end = false; !end && beginning.length < length;) {
    const { done, value } = await reader.read()
    end = done
    if (value) beginning = Buffer.concat([beginning, value])
  }
  const whole = new ReadableStream<Uint8Array<ArrayBuffer>>(
    {
      start: stream => void (beginning.length && stream.enqueue(beginning)),
      async pull(stream) {
        const { done, value } = await reader.read()
        if (done) stream.close()
        else stream.enqueue(value)
      },
      cancel: reason => reader.cancel(reason),
    },
    { highWaterMark: 0 },
  )
  return { beginning, body: whole }
}

/** The body as a stream that fails when it passes `limit` bytes. One that announces more isn't begun. */
export async function limitedBody(response: Response, limit: number, tooLarge: () => Error) {
  if (Number(response.headers.get('content-length')) > limit) {
    await discardBody(response)
    throw tooLarge()
  }
  let size = 0
  const counter = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform(piece, stream) {
      size += piece.byteLength
      if (size > limit) throw tooLarge()
      stream.enqueue(piece)
    },
  })
  return response.body?.pipeThrough(counter) ?? null
}

export async function readLimitedBytes(...limited: Parameters<typeof limitedBody>) {
  return Buffer.from(await new Response(await limitedBody(...limited)).arrayBuffer())
}

export type LimitedTextOptions = {
  /** In characters. */
  maxLength: number
  signal?: AbortSignal
  tooLarge: () => Error
}

/** A response's text, refused once it is longer than the limit. */
export async function readLimitedResponseText(
  response: Response,
  { maxLength, signal, tooLarge }: LimitedTextOptions,
) {
  if (!Number.isSafeInteger(maxLength) || maxLength < 1) throw new RangeError('Invalid response length limit')
  signal?.throwIfAborted()
  if (!response.body) return ''

  const reader = response.body.getReader()
  const decoder = new TextDecoder()
  let text = ''
  try {
    for (;;) {
      const { done, value } = await untilAborted(reader.read(), signal)
      text += decoder.decode(value, { stream: !done })
      if (text.length > maxLength) throw tooLarge()
      if (done) return text
    }
  } catch (error) {
    reader.cancel(error).catch(() => undefined) // the first failure is the one to report
    throw error
  } finally {
    reader.releaseLock()
  }
}
