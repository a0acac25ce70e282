import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { reactive } from 'vue'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import type { AgentTurnEvent } from '#contracts/agent/turn-events'
import { readNdjsonStream } from '#renderer/requests'
import { call, TEST_MODEL, toolCalls } from '#tests/support/agent-client'
import { spokenIn, useAgentDesk } from '#tests/support/agent-desk'
import { createChatStreamFolder } from './chat-stream-folder.ts'

// The folder, and the turns of single-file conversations that it folds, over HTTP.

const desk = useAgentDesk()

/** `react` is the page: it sees each event after the folder. */
async function turn(body: object, react?: (event: AgentTurnEvent, file: string) => unknown) {
  const messages = reactive<AgentChatMessage[]>([])
  const folder = createChatStreamFolder(messages)
  const events: AgentTurnEvent[] = []
  let file = ''
  for await (const event of readNdjsonStream(
    await desk.request('POST', '/api/agent', { modelId: TEST_MODEL, ...body }),
  )) {
    if (event.type === 'session') file = event.file
    folder.receive(event)
    events.push(event)
    await react?.(event, file)
  }
  return { messages, events, file }
}
const texts = ({ messages }: { messages: AgentChatMessage[] }) => messages.map(({ content }) => content)
const question = call('askUser', { title: 'Style', question: 'Which?' })

test('a turn with thinking, a canvas call and a question is shown and stored alike', async () => {
  const inputId = randomUUID()
  const prompt = ['!think hm', call('getCanvas'), question, '!say Done'].join('\n')
  const shown = await turn({ prompt, inputId, canvas: { id: 'a.json' } }, async (event, file) => {
    if (event.type === 'canvasCall')
      await desk.ask('POST', 'canvasResult', { callId: event.callId, result: { nodes: 2 } })
    if (event.type !== 'question') return
    expect(
      await desk.ask('POST', '/api/agent', { modelId: TEST_MODEL, sessionFile: file, prompt: 'x' }),
    ).toMatchObject({ status: 409 })
    await desk.ask('POST', 'answer', { callId: event.callId, skipped: true })
    expect(await desk.ask('POST', 'answer', { callId: 'other' })).toMatchObject({ status: 404 })
  })

  const steps = [
    { name: 'getCanvas', status: 'success', result: '{"nodes":2}' },
    {
      name: 'askUser',
      status: 'success',
      result: '{"skipped":true,"answer":""}',
      question: { title: 'Style' },
    },
  ]
  const stored = await desk.stored(shown.file)
  for (const conversation of [shown, stored]) {
    expect(texts(conversation)).toEqual([prompt, 'Done'])
    expect(toolCalls(conversation)).toMatchObject(steps)
  }
  expect(shown.messages[1]).toMatchObject({ replyTo: inputId, streaming: false })
  expect(shown.messages[1]!.parts![0]).toMatchObject({
    content: 'hm',
    collapsed: true,
    duration: expect.any(Number),
  })
  expect(stored).toMatchObject({
    name: prompt.slice(0, 40),
    stats: { tokens: { total: expect.any(Number) } },
  })

  const again = await turn({ prompt, inputId, sessionFile: shown.file })
  expect(again.events.map(({ type }) => type)).toEqual(['sessionSnapshot', 'done'])

  // the chat goes on with it, from what the model had in mind
  await (await desk.open(shown.file)).say('!say durable')
  expect(spokenIn(desk.asked.at(-1)!)).toEqual([prompt, 'Done', '!say durable'])
  expect(JSON.stringify(desk.asked.at(-1)!.input)).toContain('{\\"nodes\\":2}')
})

test('a message sent meanwhile answers the question and steers; a stop keeps what was said', async () => {
  const inputId = randomUUID()
  const shown = await turn({ prompt: question }, async (event, sessionFile) => {
    if (event.type === 'question')
      await desk.ask('POST', 'input', { sessionFile, inputId, prompt: '!long 100000' })
    if (event.type === 'text' && event.delta === ' word3') await desk.ask('POST', 'stop', { sessionFile })
  })
  const stored = await desk.stored(shown.file)
  for (const conversation of [shown, stored])
    expect(texts(conversation)).toEqual([
      question,
      '',
      '!long 100000',
      expect.stringMatching(/^word1 [^]+\n\n本轮已停止/),
    ])
  expect(toolCalls(stored)[0]!.result).toBe('{"answer":"!long 100000"}')
  const input = async (id: string) =>
    (await desk.ask('POST', 'input', { sessionFile: shown.file, inputId: id, prompt: 'x' })).data.status
  expect([await input(inputId), await input(randomUUID())]).toEqual(['applied', 'idle'])
})

test('resending and compacting change what the model reads, and the context can be logged', async () => {
  const log = vi.spyOn(console, 'log')
  onTestFinished(() => log.mockRestore())
  const sessionFile = 'agent/by-hand.json'
  await desk.put(sessionFile, {
    messages: [
      { id: 'u', role: 'user', content: 'old' },
      { role: 'assistant', content: 'older' },
    ],
  })
  const inputId = randomUUID()
  await turn({ sessionFile, inputId, prompt: '!say one' })
  await turn({ sessionFile, resendFrom: inputId, prompt: '!say eins' })
  expect(spokenIn(desk.asked.at(-1)!)).toEqual(['old', 'older', '!say eins'])

  const { file } = await turn({ prompt: '!say one' })
  await turn({ sessionFile: file, inputId, prompt: '!say two' })
  await turn({ sessionFile: file, resendFrom: inputId, prompt: '!say zwei' })
  expect(spokenIn(desk.asked.at(-1)!)).toEqual(['!say one', 'one', '!say zwei'])
  const compact = () => turn({ sessionFile: file, action: 'compact' })
  expect((await compact()).events).toContainEqual({ type: 'status', message: '当前上下文无需整理' })
  await turn({ sessionFile: file, prompt: `!say large\n${'filler '.repeat(15_000)}` })
  await compact()
  expect((await desk.stored(file)).lastCompaction).toMatchObject({ status: 'completed', reason: 'manual' })

  vi.stubEnv('KVT_AGENT_DUMP_CONTEXT', '1').stubEnv('KVT_AGENT_PROBE_COMPACTION', '1')
  await turn({ sessionFile: file, prompt: '!say after' })
  vi.stubEnv('KVT_AGENT_DUMP_CONTEXT', '').stubEnv('KVT_AGENT_PROBE_COMPACTION', '')
  expect(spokenIn(desk.asked.at(-1)!)[0]).toContain('A sample summary')
  expect(log.mock.calls.join('\n')).toMatch(
    /\[probe:turn_end\] messages=[^]+\[agent\] 上下文\(\d+ 条\).*user:!say after/,
  )
})

test("a child reports into its parent's file and turn, and a deleted file isn't written again", async () => {
  const [parent, child] = ['agent/parent.json', 'agent/child-1.json']
  await desk.put(parent, { messages: [], subAgents: [{ file: child, name: 'Child', status: 'running' }] })
  await desk.put(child, { messages: [], parentFile: parent })
  await turn({ sessionFile: parent, prompt: `${question}\n!say heard` }, async event => {
    if (event.type !== 'question') return
    await turn({ sessionFile: child, prompt: `${call('report', { content: 'half' })}\n!say whole` })
    await desk.ask('POST', 'answer', { callId: event.callId, answer: 'go on' })
  })
  expect(spokenIn(desk.asked.at(-1)!).at(-1)).toContain(
    '"status":"completed","result":"whole","reports":"half"',
  )
  const { data } = await desk.ask('GET', `get?sessionFile=${parent}`)
  expect(texts(data).slice(1)).toEqual(['heard', '阶段上报：\nhalf\n\n最新结果：\nwhole'])

  await desk.ask('POST', '/api/imagine/logout', {})
  onTestFinished(async () => void (await desk.signIn()))
  await desk.ask('PATCH', 'rename', { sessionFile: parent, name: ' Renamed ' })
  await desk.ask('DELETE', 'message', { sessionFile: parent, replyTo: data.messages[1].id })
  expect(await desk.stored(parent)).toMatchObject({ name: 'Renamed', messages: [{ role: 'user' }] })
  expect(await desk.stored(parent)).not.toHaveProperty('agentSessionFile')
  const { agentSessionFile } = await desk.stored(child)
  expect((await desk.ask('DELETE', 'delete', { sessionFile: parent })).data.files).toEqual([parent, child])
  expect(existsSync(agentSessionFile)).toBe(false)
  await desk.signIn()

  let file = ''
  const deleted = turn({ prompt: question }, async (event, made) => {
    if (event.type !== 'question') return
    await desk.services.files.removeTree((file = made))
    await desk.ask('POST', 'answer', { callId: event.callId, answer: 'a' })
  })
  await expect(deleted).rejects.toThrow('文件不存在')
  expect(await desk.paths()).not.toContain(file)
})
