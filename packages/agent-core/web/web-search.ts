/*
 * Checks and parses a search query, asks an MCP service and filters its answer by the query's
 * scopes. One signal, joined from the time limit, the caller and our own refusals, governs the
 * whole exchange. Every request passes through a guarded fetch that asks for admission first and
 * limits the size of the reply. Errors are sorted at the end: the caller's abort, then a refusal,
 * then a failure of the service.
 */
import type { McpFetch } from '@earendil-works/pi-mcp'
import { failure } from '#contracts/errors'
import { untilAborted } from '#contracts/until-aborted'
import { limitedBody } from '#runtime-core/http/response-body'
import { parseSearchQuery, type SiteScope } from './search-query.ts'
import { rateLimited, readSearchResults, SNIPPET_CHARACTERS } from './search-results.ts'

export type WebSearchSettings = {
  /** The search service's MCP address. */
  endpoint?: string
  fetchImpl?: (url: URL, init: RequestInit) => Promise<Response>
  apiKey?: () => string | Promise<string>
  /** Called before the connection and before each of its requests; it may throw to refuse. */
  beforeRequest?: (signal: AbortSignal) => unknown
}

const TOOL = 'web_search_advanced_exa'
const ENDPOINT = `https://mcp.exa.ai/mcp?tools=${TOOL}`
const TIME_LIMIT_MS = 30_000
const MAX_BYTES = 2_000_000

/** Searches the public web through an outside service. Each search has a connection of its own. */
export function createWebSearch(settings: WebSearchSettings = {}) {
  return async (text: unknown, wanted?: unknown, signal?: AbortSignal) => {
    const query = String(text ?? '').trim()
    if (query.length < 2 || query.length > 300) throw failure('请输入 2 到 300 字的搜索关键词')
    // A missing, unreadable or zero count becomes 5; otherwise 2.9 gives 2, 50 gives 10 and -3
    // gives 1.
    const limit = Math.min(10, Math.max(1, Math.floor(Number(wanted) || 5)))
    const { keywords, scopes } = parseSearchQuery(query)
    const answer = await askService(settings, serviceArguments(keywords, scopes, limit), signal)
    return { query, provider: 'Exa', results: readSearchResults(answer, scopes, limit) }
  }
}

function serviceArguments(query: string, scopes: SiteScope[], numResults: number) {
  const domains = (excluded: boolean) => {
    const addresses = scopes.filter(scope => scope.excluded === excluded).map(scope => scope.address)
    // Undefined leaves the field out of the JSON, where an empty list would be sent along.
    return addresses.length ? addresses : undefined
  }
  return {
    query,
    numResults,
    type: 'auto',
    textMaxCharacters: SNIPPET_CHARACTERS,
    enableSummary: false,
    includeDomains: domains(false),
    excludeDomains: domains(true),
  }
}

async function askService(
  { endpoint, fetchImpl = fetch, apiKey, beforeRequest }: WebSearchSettings,
  args: Record<string, unknown>,
  callerSignal?: AbortSignal,
) {
  const { McpClient, StreamableHttpTransport } = await import('@earendil-works/pi-mcp')
  const timer = AbortSignal.timeout(TIME_LIMIT_MS)
  // the client rewords what fails inside its fetch, so our own refusals go round it
  const refusal = new AbortController()
  const signal = AbortSignal.any([timer, refusal.signal, ...(callerSignal ? [callerSignal] : [])])
  // Records the reason in the signal and hands it back, so that a caller can throw it in the same
  // step. Whatever error the client makes of it, the reason can still be found afterwards.
  const refuse = <Reason>(reason: Reason) => {
    refusal.abort(reason)
    return reason
  }

  async function admit() {
    // Keeps the hook from being called for a search that is already over.
    signal.throwIfAborted()
    try {
      await beforeRequest?.(signal)
    } catch (error) {
      throw refuse(error)
    }
  }

  const guardedFetch: McpFetch = async (url, init = {}) => {
    await admit()
    const joined = init.signal ? AbortSignal.any([signal, init.signal]) : signal
    // A redirect fails the request, so the key in its headers goes to no other address.
    const response = await fetchImpl(new URL(url), { ...init, redirect: 'error', signal: joined })
    // The reply is wrapped again so that the client reads it through the limit; passing the limit
    // ends the whole search.
    const body = await limitedBody(response, MAX_BYTES, () => refuse(failure('搜索响应过大，已中止', 502)))
    return new Response(body, { status: response.status, headers: response.headers })
  }

  const client = new McpClient({ name: 'quorvex-web', version: '1.0.0', requestTimeoutMs: TIME_LIMIT_MS })
  try {
    // Comes before the key is asked for, so a refused search never reads it. The guarded fetch
    // asks again for each request.
    await admit()
    const key = (await apiKey?.())?.trim()
    const transport = new StreamableHttpTransport({
      url: endpoint || ENDPOINT,
      headers: key ? { 'x-api-key': key } : {},
      fetch: guardedFetch,
      openGetStream: false,
      maxMessageBytes: MAX_BYTES,
    })
    // Connecting is given no signal of its own, so the wait for it is ended from outside.
    await untilAborted(client.connect(transport), signal)
    return await client.callTool(TOOL, args, { signal })
  } catch (error) {
    // The order matters: an abort by the caller or a refusal also surfaces as a client error, and
    // would otherwise be reported as a failure of the service.
    callerSignal?.throwIfAborted()
    refusal.signal.throwIfAborted()
    throw serviceFailure(error, timer.aborted)
  } finally {
    // Runs after success and failure alike, as the connection serves this one search.
    await client.close()
  }
}

function serviceFailure(cause: unknown, timedOut: boolean) {
  const { name, status } = cause as { name?: string; status?: number }
  // The timer is asked as well as the error's name, because an abort by the timer may arrive under
  // another name.
  if (timedOut || name === 'McpTimeoutError') return failure('搜索服务响应超时，请稍后重试', 504, { cause })
  if (status === 429) return rateLimited()
  if (status === 401 || status === 403) return failure('搜索暂不可用，请稍后重试。', 503, { cause })
  return failure('搜索服务暂时无法完成请求，请稍后重试；也可直接读取已知网址', 502, { cause })
}
