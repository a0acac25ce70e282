/*
 * Drives models from `createAgentModel` over real HTTP against a local test vendor, checking both
 * what the request holds and what the answer becomes. `open` builds a fresh model for a protocol,
 * while one vendor server is shared by the whole file. The vendor records the requests it gets,
 * and its `ending` and `reply` steer how it answers. Because that state is shared, the tests rely
 * on the reset before each of them and must not run at the same time.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { customTextModel } from '#contracts/models/text-model-registry'
import { PROVIDER_PROTOCOLS, type ProviderProtocol } from '#contracts/models/text-models'
import { startTextVendor, vendorToken } from '#tests/support/text-vendor'
import { type Context, createAgentModel } from './agent-model.ts'
import { providerRequestBaseUrl } from './provider-address.ts'
import { createProviderFetch } from './provider-fetch.ts'

let vendor: Awaited<ReturnType<typeof startTextVendor>>
beforeAll(async () => {
  // Creating a model logs its protocol and limits, which would otherwise clutter the test output.
  vi.spyOn(console, 'log').mockReturnValue()
  vendor = await startTextVendor()
})
beforeEach(() => {
  // Emptied in place, so the array object stays the same. Tests read the first entry, which would
  // otherwise be a request of an earlier test.
  vendor.requests.length = 0
  // The cut-line test leaves `silence` behind. `reply` is not reset here, so a test that sets it
  // has to clear it.
  vendor.ending = 'whole'
})
afterAll(() => vendor.stop())

const context: Context = {
  systemPrompt: 'Be kind.',
  messages: [{ role: 'user', content: 'hi', timestamp: 1 }],
  tools: [{ name: 'lookUp', description: 'Looks a word up', parameters: { type: 'object', properties: {} } }],
}

/**
 * The provider is `mine`, not the app's own, so error texts keep the library's words instead of
 * the app's copy for paid answers. The base address is derived per protocol from the vendor's
 * origin.
 */
function open(protocol: ProviderProtocol) {
  const provider = { id: 'mine', protocol }
  const modelEntry = customTextModel(provider, {
    id: 'm',
    label: 'M',
    reasoning: true,
    reasoningEfforts: ['low', 'max'],
  })
  // `providerId` and `modelId` must equal those of the entry, or `createAgentModel` throws.
  return createAgentModel({
    providerId: 'mine',
    modelId: 'm',
    modelEntry,
    baseUrl: providerRequestBaseUrl({ apiUrl: vendor.origin, protocol }),
    apiKey: vendorToken,
    fetchImpl: createProviderFetch(fetch),
  })
}

/**
 * Shared by the two Responses protocols. `fields` is the sorted list of top-level names joined by
 * spaces; `expected` needs to match only in part.
 */
const responsesBody = {
  fields: 'include input instructions model parallel_tool_calls reasoning store stream tool_choice tools',
  expected: {
    instructions: 'Be kind.',
    input: [{ role: 'user' }],
    reasoning: { effort: 'max' },
    store: false,
    tool_choice: 'auto',
    parallel_tool_calls: true,
    tools: [{ name: 'lookUp', strict: false }],
  },
}

// For Codex, `replace` changes just the first `stream`, giving `store stream text tool_choice`,
// which is still in sorted order as the comparison requires.
test.each<[ProviderProtocol, string, { fields: string; expected: object }]>([
  [
    'openai-completions',
    '/v1/chat/completions',
    {
      fields: 'messages model reasoning_effort stream stream_options tools',
      expected: { reasoning_effort: 'max', messages: [{ role: 'system' }, { role: 'user' }] },
    },
  ],
  ['openai-responses', '/v1/responses', responsesBody],
  [
    'openai-codex-responses',
    '/v1/codex/responses',
    { ...responsesBody, fields: responsesBody.fields.replace('stream', 'stream text') },
  ],
  [
    'anthropic-messages',
    '/v1/messages?beta=true',
    { fields: 'max_tokens messages model stream system thinking tools', expected: {} },
  ],
  [
    'google-generative-ai',
    '/v1beta/models/m:streamGenerateContent?alt=sse',
    { fields: 'contents generationConfig systemInstruction tools', expected: {} },
  ],
])(
  '%s: an answer with its reasoning and a call; the request holds just what it may',
  async (protocol, path, body) => {
    const { runtime, model } = open(protocol)
    const stream = runtime.streamSimple(model, context, { reasoning: 'max', maxRetries: 0 })
    const deltas: string[] = []
    for await (const event of stream)
      if (event.type === 'thinking_delta' || event.type === 'text_delta') deltas.push(event.delta)
    const answer = await stream.result()
    // Checked first, so that a failed call shows its own message rather than a mismatch of deltas
    // or content.
    expect(answer.errorMessage).toBeUndefined()
    expect(deltas).toEqual(['hm', 'Hello'])
    expect(answer).toMatchObject({
      stopReason: 'toolUse',
      content: [
        { type: 'thinking', thinking: 'hm' },
        { type: 'text', text: 'Hello' },
        { type: 'toolCall', name: 'lookUp', arguments: { word: 'fox' } },
      ],
    })
    const [request] = vendor.requests
    expect(request!.path).toBe(path)
    // `toMatchObject` ignores extra fields, so this exact comparison of names is what catches a
    // top-level field that should not be sent.
    expect(Object.keys(request!.body).sort().join(' ')).toBe(body.fields)
    expect(request!.body).toMatchObject(body.expected)
  },
)

test.each(PROVIDER_PROTOCOLS)(
  '%s: a cut line is a failure that passes, a cancelled answer is none',
  async protocol => {
    const { runtime, model } = open(protocol)
    vendor.ending = 'cut'
    // With no retries the broken connection comes straight back as the result. It resolves with
    // `stopReason` `error` rather than rejecting.
    const cut = await runtime.completeSimple(model, context, { maxRetries: 0 })
    expect(cut).toMatchObject({
      stopReason: 'error',
      errorMessage: expect.stringContaining('Connection error'),
    })

    vendor.ending = 'silence'
    // The count is not reset between tests, and the check below expects exactly one abandoned
    // answer for this protocol.
    vendor.abandoned = 0
    const reader = new AbortController()
    const stream = runtime.streamSimple(model, context, { maxRetries: 0, signal: reader.signal })
    // Aborting at the first text proves that the answer had begun; the loop then runs on until the
    // stream ends itself.
    for await (const event of stream) if (event.type === 'text_delta') reader.abort()
    expect((await stream.result()).stopReason).toBe('aborted')
    // Polled, since the server may notice the closed connection later than the reader gets its
    // result.
    await expect.poll(() => vendor.abandoned).toBe(1)
  },
)

test('a service that ends its calls with "stop" and thinks within its answer is understood, and asked as before', async () => {
  const { runtime, model } = open('openai-completions')
  const call = {
    index: 0,
    id: 'c1',
    type: 'function',
    function: { name: 'lookUp', arguments: '{"word":"fox"}' },
  }
  const say = (delta: object, finish_reason: string | null = null) =>
    `data: ${JSON.stringify({ id: 'r', model: 'm', choices: [{ index: 0, delta, finish_reason }] })}\n\n`
  // The tags are split across chunks on purpose. Joined, they read `<think>hm</think>`, two line
  // breaks and `Hello`, which must become the thought `hm` and the text `Hello` without the
  // breaks.
  const pieces = ['<th', 'ink>h', 'm</thi', 'nk>\n\nHel', 'lo'].map(content => say({ content }))
  // The finish reason is `stop` although a call came before it. The call has a name and readable
  // arguments, so the model reports `toolUse`.
  const stream = [...pieces, say({ tool_calls: [call] }), say({}, 'stop'), 'data: [DONE]\n\n'].join('')
  vendor.reply = () => new Response(stream, { headers: { 'content-type': 'text/event-stream' } })
  const answer = await runtime.completeSimple(model, context, { maxRetries: 0 })
  expect(answer).toMatchObject({
    stopReason: 'toolUse',
    content: [{ thinking: 'hm' }, { text: 'Hello' }, { name: 'lookUp', arguments: { word: 'fox' } }],
  })
  vendor.reply = null
  await runtime.completeSimple(model, { messages: [...context.messages, answer] }, { maxRetries: 0 })
  // The first answer went back as history. Its thought came from within the text, so it must not
  // appear anywhere in the new request.
  expect(JSON.stringify(vendor.requests.at(-1)!.body)).not.toContain('hm')
})

test('a request has no more tools than the protocol takes, and instructions of its own', async () => {
  const { runtime, model } = open('openai-responses')
  // 351 is one above the limit, so the first call fails before anything reaches the vendor.
  // `slice(1)` then leaves exactly 350, which is accepted.
  const tools = Array.from({ length: 351 }, (_, index) => ({ ...context.tools![0]!, name: `tool${index}` }))
  const { messages } = context
  const refused = await runtime.completeSimple(model, { messages, tools }, { maxRetries: 0 })
  expect(refused.errorMessage).toContain('Responses 协议最多支持 350 个工具')
  expect(vendor.requests).toEqual([])
  await runtime.completeSimple(model, { messages, tools: tools.slice(1) }, { maxRetries: 0 })
  const [request] = vendor.requests
  expect(request!.body).toMatchObject({ instructions: expect.stringContaining('Quorvex') })
  // nobody asked for thinking
  expect(request!.body).not.toHaveProperty('reasoning')
})
