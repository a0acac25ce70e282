import { nameBodyErrors } from './http/response-body.ts'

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

/** There was no connection at all, as Node says it in a code and a browser engine in its text. */
const NEVER_CONNECTED = [
  ...'ECONNREFUSED ENOTFOUND EAI_AGAIN ENETUNREACH EHOSTUNREACH ENETDOWN UND_ERR_CONNECT_TIMEOUT'.split(' '),
  ...'CONNECTION_REFUSED CONNECTION_FAILED CONNECTION_TIMED_OUT NAME_NOT_RESOLVED NAME_RESOLUTION_FAILED'
    .concat(' INTERNET_DISCONNECTED ADDRESS_UNREACHABLE PROXY_CONNECTION_FAILED')
    .split(' ')
    .map(name => `net::ERR_${name}`),
]

/** Whoever was asked can't have heard of it. */
export function wasNeverSent(error: unknown) {
  const { message = '', cause } = (error ?? {}) as Error
  return NEVER_CONNECTED.includes((cause as { code?: string } | undefined)?.code ?? message)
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
    return nameBodyErrors(response, asConnectionError)
  }
}
