import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { zstdDecompressSync } from 'node:zlib'
import { completionsProtocol, type Protocol, responsesProtocol } from '#tools/local-cloud/text/protocols'
import type { Part } from '#tools/local-cloud/text/script'
import { openServer } from './open-server.ts'

export type VendorRequest = {
  path: string
  headers: IncomingMessage['headers']
  body: Record<string, unknown>
}

/** What happens once the text has been said. */
type Ending = 'whole' | 'silence' | 'cut'

const parts: Part[] = [
  { type: 'reasoning', text: 'hm' },
  { type: 'text', text: 'Hello' },
  { type: 'call', name: 'lookUp', arguments: '{"word":"fox"}' },
]
const identity = { id: 'r1', model: 'm' }
const spoken = ({ begin, open, delta, close, end }: Protocol) => [
  ...(begin?.() ?? []),
  ...parts.flatMap((part, index) => [
    ...(open?.(part, index) ?? []),
    ...(part.type === 'call' ? [] : delta(part, part.text, index)),
    ...(close?.(part, index) ?? []),
  ]),
  ...end(parts, { input: 5, output: 7, credits: 0 }),
]
const block = (index: number, content_block: object, delta: object) => [
  { type: 'content_block_start', index, content_block },
  { type: 'content_block_delta', index, delta },
  { type: 'content_block_stop', index },
]
const google = (part: object, finishReason?: string) => ({
  candidates: [{ content: { role: 'model', parts: [part] }, finishReason }],
})

/** The same answer in each protocol, by the end of the path at which it is asked for. */
const answers: Record<string, (object | string)[]> = {
  '/chat/completions': spoken(completionsProtocol(identity)),
  '/responses': spoken(responsesProtocol(identity)),
  '/messages': [
    { type: 'message_start', message: { id: 'r1', model: 'm', role: 'assistant', content: [], usage: {} } },
    ...block(0, { type: 'thinking', thinking: '' }, { type: 'thinking_delta', thinking: 'hm' }),
    ...block(1, { type: 'text', text: '' }, { type: 'text_delta', text: 'Hello' }),
    ...block(
      2,
      { type: 'tool_use', id: 'call', name: 'lookUp', input: {} },
      { type: 'input_json_delta', partial_json: '{"word":"fox"}' },
    ),
    { type: 'message_delta', delta: { stop_reason: 'tool_use' }, usage: { output_tokens: 7 } },
    { type: 'message_stop' },
  ],
  ':streamGenerateContent': [
    google({ text: 'hm', thought: true }),
    google({ text: 'Hello' }),
    google({ functionCall: { name: 'lookUp', args: { word: 'fox' } } }, 'STOP'),
  ],
}

/** A model vendor on this machine that speaks all protocols, and remembers what it was asked. */
export async function startTextVendor() {
  const requests: VendorRequest[] = []
  const vendor = {
    origin: '',
    requests,
    ending: 'whole' as Ending,
    /** Answers every request in place of a model, when set. */
    reply: null as ((request: VendorRequest) => Response) | null,
    /** Requests whose client left before the end. */
    abandoned: 0,
    async stop() {
      server.closeAllConnections()
      server.close()
      await once(server, 'close')
    },
  }
  const server = createServer(async (incoming, response) => {
    response.on('close', () => void (vendor.abandoned += response.writableFinished ? 0 : 1))
    const raw = await buffer(incoming)
    const text = incoming.headers['content-encoding'] === 'zstd' ? zstdDecompressSync(raw) : raw
    const path = incoming.url ?? ''
    const request = { path, headers: incoming.headers, body: JSON.parse(text.toString() || '{}') }
    requests.push(request)
    if (vendor.reply) {
      const reply = vendor.reply(request)
      return response.writeHead(reply.status, Object.fromEntries(reply.headers)).end(await reply.text())
    }

    const { pathname } = new URL(path, vendor.origin)
    const answer = Object.entries(answers).find(([end]) => pathname.endsWith(end))?.[1]
    if (!answer) return response.writeHead(404).end('{}')
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    for (const event of answer) {
      const data = JSON.stringify(event)
      if (typeof event === 'object' && 'type' in event) response.write(`event: ${event.type}\n`)
      response.write(`data: ${typeof event === 'string' ? event : data}\n\n`)
      if (!data.includes('Hello') || vendor.ending === 'whole') continue
      if (vendor.ending === 'cut') setTimeout(() => response.destroy(), 20)
      return
    }
    response.end()
  })
  vendor.origin = await openServer(server)
  return vendor
}

/** A token in which a vendor's client finds an account. */
export const vendorToken = [
  'made',
  btoa(JSON.stringify({ 'https://api.openai.com/auth': { chatgpt_account_id: 'account' } })),
  'up',
].join('.')
