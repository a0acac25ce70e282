import type { IncomingMessage, ServerResponse } from 'node:http'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { readModelJson } from '#runtime-core/request-body'
import { TextOperations } from '#runtime-core/text-operations'
import { type Connect, streamAnswer } from './stream-text.ts'

/** Who asks. A service may add what it needs to know. */
export type AiSession = { role?: string; userId?: string }

type TextStreamOptions<Session extends AiSession> = {
  connect: Connect<Session>
  /** Fails to refuse, before the request is read. */
  assertIdentity?(session: Session): unknown
}

/** The answers of text models that are being streamed to readers. */
export function createTextStreams<Session extends AiSession>({
  connect,
  assertIdentity,
}: TextStreamOptions<Session>) {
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
      if (session.role !== 'user' || !session.userId) throw failure('请先登录后使用文本模型', 401)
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
