/*
 * Checks the scripted model from the client's side: through the agent's own client in both
 * protocols, through the app's stream, and through the route for a single text. One cloud and one
 * signed-in user serve all tests, so what the cloud remembers of an account carries over from test
 * to test. The `!` lines in a user's message decide what the model answers.
 */
import type { Context } from '@earendil-works/pi-ai'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { createAgentModel } from '#cloud-client/agent-model'
import { ownTextModelById, resolveTextModel } from '#contracts/models/text-model-registry'
import { signIn, startTestCloud, type TestCloud } from '#tools/local-cloud/testing'

let cloud: TestCloud
let user: Awaited<ReturnType<typeof signIn>>
beforeAll(async () => {
  cloud = await startTestCloud()
  user = await signIn(cloud)
})
afterAll(() => cloud.stop())

const say = (content: string): Context['messages'][number] => ({ role: 'user', content, timestamp: 1 })
const lookUp = {
  name: 'lookUp',
  description: 'Looks a word up',
  parameters: { type: 'object', properties: {} },
}

/** Both protocols, spoken by the client that the agent uses. */
describe.each(['openai-responses', 'openai-completions'] as const)('%s', protocol => {
  // Runs one exchange to its end and returns the final message with the number of text pieces;
  // reasoning is not counted.
  async function talk(context: Context, options: { maxRetries?: number } = {}) {
    const { runtime, model } = createAgentModel({
      modelId: 'gpt-6.1-sol',
      modelEntry: resolveTextModel({ ...ownTextModelById('gpt-6.1-sol')!, protocol, fields: undefined }),
      baseUrl: `${cloud.origin}/api/imagine/desktop/model`,
      apiKey: 'session',
      // Sends the client's request as the signed-in user, with the cookie and CSRF token. The
      // client's own headers are not passed on.
      fetchImpl: (url, init) =>
        user.send('POST', String(url), init!.body!, { 'content-type': 'application/json' }),
    })
    // Retries are off unless a test asks for them, since a silent retry would hide a failure that
    // happens once.
    const reply = runtime.streamSimple(model, context, { maxRetries: 0, ...options })
    let pieces = 0
    for await (const event of reply) if (event.type === 'text_delta') pieces++
    return { pieces, message: await reply.result() }
  }

  test('an answer comes in pieces after its reasoning', async () => {
    const { pieces, message } = await talk({ messages: [say('!think let me see\n!say one two three')] })
    expect(message.errorMessage).toBeUndefined()
    expect(message.content).toMatchObject([
      { type: 'thinking', thinking: 'let me see' },
      { type: 'text', text: 'one two three' },
    ])
    // A space travels with the word after it, so the pieces are `one`, ` two` and ` three`.
    expect(pieces).toBe(3)
    expect(message.usage.output).toBeGreaterThan(0)
  })

  test('a scripted call is made, and its result moves the script on', async () => {
    // The script moves on by the model's replies since the user's message: none yet selects the
    // call, and one selects `!say thanks`.
    const asked = say('!call lookUp {"word":"fox"}\n!say thanks')
    const first = (await talk({ messages: [asked], tools: [lookUp] })).message
    expect(first).toMatchObject({
      stopReason: 'toolUse',
      content: [{ name: 'lookUp', arguments: { word: 'fox' } }],
    })
    const call = first.content[0] as { id: string }
    const result = {
      role: 'toolResult' as const,
      toolCallId: call.id,
      toolName: 'lookUp',
      content: [{ type: 'text' as const, text: 'an animal' }],
      isError: false,
      timestamp: 2,
    }
    // The whole conversation is sent again, because the cloud finds its place in the script from
    // the turns alone.
    const { message } = await talk({ messages: [asked, first, result], tools: [lookUp] })
    expect(message).toMatchObject({ stopReason: 'stop', content: [{ text: 'thanks' }] })
  })

  test('a broken line and a failure are errors, and a retry helps', async () => {
    // The connection breaks after 10 of the 20 words, before any closing event.
    expect((await talk({ messages: [say('!cut\n!long 20')] })).message.stopReason).toBe('error')
    // The protocol's name makes the two runs differ. The cloud remembers a failure by account and
    // conversation, so with equal texts the second run would get its answer at once and the first
    // expectation would fail.
    const failing = { messages: [say(`!fail 500 once\n!say ${protocol}`)] }
    expect((await talk(failing)).message.stopReason).toBe('error')
    expect((await talk(failing)).message.content).toMatchObject([{ text: protocol }])
  })
})

test("the app's own stream carries pieces, the finished message and what it cost", async () => {
  const body = { providerId: '', modelId: 'deepseek-flash', context: { messages: [say('你好，狐狸')] } }
  const reply = await user.send('POST', '/api/ai/generate', body)
  expect(reply.headers.get('content-type')).toContain('text/event-stream')
  // Events are parted by blank lines. The filter drops heartbeats and the empty rest after the
  // last event, and `slice(6)` removes `data: `.
  const events = (await reply.text())
    .split('\n\n')
    .filter(line => line.startsWith('data: '))
    .map(line => JSON.parse(line.slice(6)))
  // Taken off first, so that only the events before it are joined below. An event without a delta
  // adds nothing to the text.
  const done = events.pop()
  const text = events.map(event => event.delta).join('')
  expect(text).toContain('你好，狐狸')
  expect(done).toMatchObject({
    type: 'done',
    message: { role: 'assistant', content: [{ type: 'text', text }], stopReason: 'stop' },
    billing: { status: 'settled' },
  })
})

// Each body breaks one rule only: a known model without a user's message, then a message for an
// unknown model.
test.each([
  [{ modelId: 'gpt-6.1-sol', context: { messages: [] } }, '缺少用户消息'],
  [{ modelId: 'unknown', context: { messages: [say('hi')] } }, '不支持的文本模型'],
])('%j is refused before the stream opens', async (body, message) => {
  // `ask` reads the reply as JSON, which would throw on an event stream. It adds `httpStatus`
  // itself; `code` comes from the body.
  expect(await user.ask('POST', '/api/ai/generate', body)).toEqual({ httpStatus: 422, code: 422, message })
})

test('one text in, one text out', async () => {
  // The match is partial, so the model, provider and usage in the reply are not checked.
  const body = { model: 'grok-4.7', prompt: '!say a haiku' }
  expect(await user.ask('POST', '/api/imagine/text', body)).toMatchObject({ ok: true, text: 'a haiku' })
})
