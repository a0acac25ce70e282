import type { IncomingMessage, ServerResponse } from 'node:http'
import type { JsonRecord } from '#contracts/json'
import { readModelJson } from '#runtime-core/http/request-body'
import { TextOperations } from '#runtime-core/text-operations'
import { type Connect, streamAnswer } from './stream-text.ts'

type TextStreamOptions<Session> = {
  connect: Connect<Session>
  /** Fails to refuse, before the request is read. */
  assertIdentity?(session: Session): unknown
}

/** The answers of text models that are being streamed to readers. `Session`: what a service knows of who asks. */
export function createTextStreams<Session = void>({ connect, assertIdentity }: TextStreamOptions<Session>) {
  const operations = new TextOperations()

  /** `payload` is the body where the caller has read it already. */
  async function streamText(
    request: IncomingMessage,
    response: ServerResponse,
    session: Session,
    { payload, signal }: { payload?: JsonRecord; signal?: AbortSignal } = {},
  ) {
    if (response.writableEnded || response.destroyed) return
    signal?.throwIfAborted()
    const operation = operations.begin(() => request.complete || request.destroy())
    const disconnect = () => operation.disconnect(signal?.reason)
    response.once('close', disconnect)
    signal?.addEventListener('abort', disconnect)
    try {
      await assertIdentity?.(session)
      const body = payload ?? ((await readModelJson(request, undefined, operation.signal)) as JsonRecord)
      await streamAnswer(connect, { response, session, body, operation })
    } finally {
      response.off('close', disconnect)
      signal?.removeEventListener('abort', disconnect)
      operation.finish()
    }
  }

  return {
    streamText,
    stop: () => operations.stop(),
    active: () => operations.active,
    settled: () => operations.settled(),
  }
}
