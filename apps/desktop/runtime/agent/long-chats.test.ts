import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { TestChat } from '#tests/support/agent-client'
import { useAgentDesk } from '#tests/support/agent-desk'
import { startTextVendor, type VendorRequest } from '#tests/support/text-vendor'

// A conversation that is longer than its model can read goes on from a summary of all that was said.

const desk = useAgentDesk()
let vendor: Awaited<ReturnType<typeof startTextVendor>>
const models = [
  { id: 'large', contextWindow: 400_000 },
  { id: 'small', contextWindow: 64_000 },
  { id: 'tiny', contextWindow: 32_000 },
  { id: 'unknown' }, // it reads as much as the small one
]
const use = (modelId: string) => ({ providerId: 'own', modelId })

/** As models count: a Chinese character is about one. */
const tokensIn = (text: string) => text.length / 4 + text.replace(/[\0-\xff]/g, '').length * 0.75
const factsIn = (text: string) => [...new Set(text.match(/fact-\d+/g))].join(' ')

/** What the model has read, and what it has summarized of that. */
let asked: { isSummary: boolean; tokens: number; facts: string }[] = []
const summaries = () => asked.filter(({ isSummary }) => isSummary)
let refusals = 0
/** In place of the summary with this number. */
let mishap: { at: number; answer: () => Response } | undefined

function answer({ body }: VendorRequest) {
  const text = JSON.stringify([body.messages, body.tools])
  const isSummary = text.includes('context summarization assistant')
  const tokens = tokensIn(text)
  if (tokens > (body.model === 'large' ? 400_000 : 64_000)) {
    refusals++
    return Response.json({ error: { message: 'maximum context length is 64000 tokens' } }, { status: 400 })
  }
  if (isSummary && summaries().length + 1 === mishap?.at) return mishap.answer()
  asked.push({ isSummary, tokens, facts: factsIn(text) })
  const content = isSummary ? factsIn(text) : 'ok'
  const usage = { prompt_tokens: Math.round(tokens), completion_tokens: 10 }
  const chunk = { choices: [{ index: 0, delta: { content }, finish_reason: 'stop' }], usage }
  const headers = { 'content-type': 'text/event-stream' }
  return new Response(`data: ${JSON.stringify(chunk)}\n\ndata: [DONE]\n\n`, { headers })
}

beforeAll(async () => {
  vendor = await startTextVendor()
  vendor.reply = answer
  await desk.services.textProviders.save({
    ...{ id: 'own', label: 'Own', protocol: 'openai-completions', apiUrl: vendor.origin, apiKey: 'sk-own' },
    models,
  })
})
afterAll(() => vendor.stop())
beforeEach(() => (mishap = undefined))

const ENGLISH = 'some words '
const CHINESE = '雪地里的红狐狸。'

/** A chat whose messages have so many tokens, and a fact each. */
async function tell(lengths: number[], filler = ENGLISH) {
  const chat = await desk.open()
  for (const [index, tokens] of lengths.entries())
    await chat.say(`fact-${index} ${chat.file} ${filler.repeat(tokens / tokensIn(filler))}`, use('large'))
  asked = []
  refusals = 0
  return chat
}

/** All that was said reaches the model, none of it is summarized twice, and the next message needs no summary. */
async function expectToGoOn(chat: TestChat, lengths: number[], model = 'small') {
  expect((await chat.say('go on', use(model))).content).toBe('ok')
  expect(asked.at(-1)!.facts).toBe(lengths.map((_, index) => `fact-${index}`).join(' '))
  const said = lengths.reduce((sum, tokens) => sum + tokens)
  expect(summaries().reduce((sum, { tokens }) => sum + tokens, 0)).toBeLessThan(1.1 * said)
  const { length } = summaries()
  expect((await chat.say('and on', use(model))).content).toBe('ok')
  expect(summaries()).toHaveLength(length)
}

const LONG = Array<number>(12).fill(10_000)
const TOO_LONG = expect.stringContaining('内容超出了当前模型能读取的长度')

test.each([
  ['in English', 'small', ENGLISH, LONG],
  ['in Chinese', 'small', CHINESE, LONG],
  ['with one message that is too long by itself', 'small', ENGLISH, [5000, 80_000, 5000, 20_000]],
  ['for a model whose length nobody has told', 'unknown', ENGLISH, LONG],
  ['for such a model in Chinese', 'unknown', CHINESE, LONG],
])('a long chat goes on with a smaller model: %s', async (_, model, filler, lengths) => {
  await expectToGoOn(await tell(lengths, filler), lengths, model)
})

test('a model that reads little is not asked for a summary before each message', async () => {
  const chat = await desk.open()
  asked = []
  for (let count = 0; count < 12; count++)
    await chat.say(`fact-${count} ${ENGLISH.repeat(200)}`, { ...use('tiny'), canvas: { id: 'board' } })
  expect(summaries().length).toBeLessThan(5)
})

test('what was too long is summarized with the next message, and again once a part of it is deleted', async () => {
  const chat = await tell([5000, 5000])
  const tooLong = `fact-2 ${ENGLISH.repeat(90_000 / tokensIn(ENGLISH))}`
  expect(await chat.say(tooLong, use('small'))).toMatchObject({ error: TOO_LONG })
  expect((await chat.say('go on', use('small'))).content).toBe('ok')
  expect(asked.at(-1)!.facts).toBe('fact-0 fact-1 fact-2')

  await chat.about('DELETE', 'message', { entryIds: [chat.view().messages[0]!.entryId] })
  expect((await chat.say('go on', use('small'))).content).toBe('ok')
  expect(asked.at(-1)!.facts).toBe('fact-1 fact-2')
})

test.each([
  ['fails', () => Response.json({ error: { message: 'no such thing' } }, { status: 422 })],
  ['is stopped', () => new Response(new ReadableStream())],
])('after a summary that %s, what it had of the chat is not paid for again', async (how, answer) => {
  const chat = await tell(LONG)
  mishap = { at: 3, answer }
  await chat.send('go on', use('small'))
  await expect.poll(() => summaries().length, { timeout: 20_000 }).toBe(2)
  if (how === 'is stopped') await chat.about('POST', 'native/stop')
  await chat.until(({ running }) => !running)
  mishap = undefined
  await expectToGoOn(chat, LONG)
})
