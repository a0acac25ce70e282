import type { AgentTurnEvent } from '#contracts/agent/turn-events'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'

/** The events of an agent's turn up to `done`. An `error` event, and any other end, is a failure. */
export async function* readNdjsonStream(
  reply: Response,
  signal?: AbortSignal,
): AsyncGenerator<AgentTurnEvent> {
  if (!reply.ok) {
    const { message, error } = await reply.json().catch(() => ({}))
    throw failure(message || error || msg`请求失败（${reply.status}）`, reply.status)
  }
  if (!reply.body) throw failure('未收到响应流', 502)

  for await (const event of readJsonLines<AgentTurnEvent>(reply.body, signal)) {
    yield event
    if (event.type === 'error') throw failure(event.message)
    if (event.type === 'done') return
    signal?.throwIfAborted()
  }
  throw interrupted()
}

const interrupted = (cause?: unknown) => failure('连接已中断，请重试', 502, { cause })

/** Each line of a streamed reply, as soon as it is whole. */
export async function* readJsonLines<Line>(
  body: NonNullable<Response['body']>,
  signal?: AbortSignal,
): AsyncGenerator<Line> {
  const reader = body.pipeThrough(new TextDecoderStream()).getReader()
  let rest = ''
  try {
    for (;;) {
      const { done, value } = await reader
        .read()
        .catch(cause => Promise.reject(signal?.reason ?? interrupted(cause)))
      signal?.throwIfAborted()
      const lines = (rest + (value ?? '\n')).split('\n')
      rest = lines.pop()!
      for (const line of lines) if (line.trim()) yield JSON.parse(line)
      if (done) return
    }
  } finally {
    reader.cancel().catch(() => {}) // a broken stream is over already
  }
}
