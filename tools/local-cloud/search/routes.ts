/*
 * Serves a made-up web search as an MCP tool over HTTP. The route looks for a steering word in the
 * message first, because some words change the HTTP reply itself; the others reach the tool, which
 * reads the word again to shape its result. Each request that gets that far has its own server and
 * transport.
 */
import { z } from 'zod'
import { failure } from '#contracts/errors'
import { readInput, type Route } from '#tools/local-cloud/frame/route'
import { SEARCH_PATH } from './address.ts'

const TOOL = 'web_search_advanced_exa'

const search = z.object({ query: z.string(), numResults: z.int().min(1).max(100).default(5) })
/**
 * Loose objects keep the fields not named here, which the transport needs when it is given this
 * parsed body. The query is optional because other MCP messages, such as initialize, have none.
 */
const message = z.looseObject({
  params: z.looseObject({ arguments: z.looseObject({ query: z.string().optional() }).optional() }).optional(),
})

/** A web search over MCP that finds only what it has made up. A word such as `!busy` in the query steers it. */
export function searchRoutes(): Route[] {
  return [
    {
      at: `POST ${SEARCH_PATH}`,
      open: true,
      async answer({ request, response }) {
        const body = await readInput(request, message)
        const word = steeringWord(body.params?.arguments?.query ?? '')
        if (word === 'silent') return
        if (word === 'busy' || word === 'denied')
          throw failure('服务暂时不可用，请稍后重试', word === 'busy' ? 429 : 401)
        if (word === 'moved') return void response.writeHead(307, { location: SEARCH_PATH }).end()

        const { McpServer } = await import('@modelcontextprotocol/server')
        const { NodeStreamableHTTPServerTransport } = await import('@modelcontextprotocol/node')
        const server = new McpServer({ name: 'local-search', version: '1.0.0' })
        server.registerTool(TOOL, { inputSchema: search }, answerSearch)
        const transport = new NodeStreamableHTTPServerTransport({ sessionIdGenerator: undefined })
        response.once('close', () => void server.close())
        await server.connect(transport)
        // The request's stream has been read already, so the parsed body is passed along with it.
        await transport.handleRequest(request, response, body)
      },
    },
  ]
}

/**
 * The word must stand alone in small letters: “cats !busy” gives busy, while “cats!busy” and
 * “!Busy” give undefined. Only the first match counts.
 */
const steeringWord = (query: string) => /(?:^|\s)!([a-z]+)(?:\s|$)/.exec(query)?.[1]

/** It ignores the sites that were asked for, as a real service may. */
function answerSearch({ query, numResults }: z.output<typeof search>) {
  const word = steeringWord(query)
  const asText = (text: string) => [{ type: 'text' as const, text }]
  if (word === 'limit') return { isError: true, content: asText('Rate limit exceeded') }

  const results = Array.from({ length: word === 'none' ? 0 : numResults }, (_, index) => ({
    url: `https://${['example.com', 'docs.example.org', 'example.org'][index % 3]}/samples/${index + 1}`,
    title: `Sample result ${index + 1}: ${query}`,
    text: `The local sample service made this up for “${query}”. Nothing was searched.`.repeat(
      word === 'huge' ? 30_000 : 1,
    ),
    publishedDate: '2026-01-01',
  }))
  // The results travel either as JSON inside a text block or as structured content with no text,
  // so a client can be tried with both forms.
  return word === 'text'
    ? { content: asText(JSON.stringify({ results })) }
    : { content: [], structuredContent: { results } }
}
