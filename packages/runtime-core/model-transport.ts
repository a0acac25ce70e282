/** Network failures that pass, as Node, its HTTP client and a browser engine name them, and as the app words them. */
const TRANSIENT = new RegExp(
  [
    'fetch failed|socket hang up|connect timeout|network ?error|connection (?:closed|reset)|other side closed|terminated',
    'ECONNRESET|ECONNREFUSED|ETIMEDOUT|ENOTFOUND|EAI_AGAIN|UND_ERR_SOCKET',
    '暂时无法读取服务响应|文本服务连接暂时中断',
    `\\bnet::ERR_(?:${[
      'CONNECTION_(?:CLOSED|RESET|REFUSED|ABORTED|FAILED|TIMED_OUT)',
      'NAME_(?:NOT_RESOLVED|RESOLUTION_FAILED)',
      'INTERNET_DISCONNECTED|NETWORK_CHANGED|TIMED_OUT|ADDRESS_UNREACHABLE',
      'PROXY_CONNECTION_FAILED|TUNNEL_CONNECTION_FAILED|SOCKS_CONNECTION_(?:FAILED|HOST_UNREACHABLE)',
      'EMPTY_RESPONSE|HTTP2_PROTOCOL_ERROR|INCOMPLETE_CHUNKED_ENCODING|CONTENT_LENGTH_MISMATCH',
    ].join('|')})\\b`,
  ].join('|'),
  'i',
)

export function isTransientModelFailure(error: unknown) {
  const { message = error, code, cause } = (error ?? {}) as Error & { code?: string }
  const { code: causeCode, message: causeMessage } = (cause ?? {}) as Error & { code?: string }
  return TRANSIENT.test([message, code, causeCode, causeMessage].join(' '))
}

export type ModelFetch = (url: URL, init: RequestInit) => Promise<Response>

/**
 * A fetch whose network failures, also those in the middle of an answer, carry the one text by which agents know
 * that trying again helps. What the caller cancelled never reads as a failure of the network.
 */
export function createModelTransportFetch(send: ModelFetch): ModelFetch {
  return async (url, init) => {
    const asConnectionError = (error: unknown) => {
      const cancelled = init.signal?.aborted || (error as Error | null)?.name === 'AbortError'
      if (cancelled || !isTransientModelFailure(error)) return error
      return new Error(`Connection error. ${(error as Error).message ?? error}`, { cause: error })
    }
    const response = await send(url, init).catch(error => {
      throw asConnectionError(error)
    })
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
            controller.error(asConnectionError(error))
          }
        },
        cancel: reason => reader.cancel(reason),
      },
      { highWaterMark: 0 },
    )
    const { status, statusText, headers } = response
    return new Response(body, { status, statusText, headers })
  }
}
