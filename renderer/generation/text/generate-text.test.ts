/*
 * Runs whole text turns through the generation client, with the page opened on a test server, and
 * checks the returned text, the events and what the model was asked. The prompt doubles as the
 * model's script: `call(...)` lines make it use a tool, and lines such as `!say`, `!think` and
 * `!fail` set the rest of its behaviour. Requests gather in `desk.asked`, from which tests read
 * the last entry or compare lengths. The final test feeds the stream reader directly, without a
 * turn.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { makeMedia } from '#media-core/testing/media'
import { createGenerationClient } from '#renderer/generation/generation-client'
import { installWorkspaceRequestHeaders, readNdjsonStream } from '#renderer/requests'
import { call, TEST_MODEL } from '#tests/support/agent-client'
import { spokenIn, useAgentDesk } from '#tests/support/agent-desk'
import { openPageOn } from '#tests/support/page-on-server'
import type { NodeTextEvent, NodeTextRequest } from './generate-text.ts'

const desk = useAgentDesk()
beforeAll(() => {
  openPageOn(desk.runtime)
  installWorkspaceRequestHeaders()
})
afterAll(() => void vi.unstubAllGlobals())

/**
 * The events are attached to the promise itself, so a test can await the outcome and still read
 * them after a rejection. `more` is spread last and may replace the defaults.
 */
function generate(prompt: string, more: Partial<NodeTextRequest> = {}) {
  const events: NodeTextEvent[] = []
  const request = {
    modelId: TEST_MODEL,
    prompt,
    onEvent: (event: NodeTextEvent) => void events.push(event),
    ...more,
  }
  return Object.assign(createGenerationClient().generate(request), { events })
}

const tool = (name: string, execute: () => unknown) => ({
  name,
  description: name,
  parameters: { type: 'object' },
  execute,
})

test('a text is written from a picture, a film and another text, under exactly the given instructions', async () => {
  const media = (name: string, ...options: string[]) =>
    readFileSync(makeMedia(join(desk.runtime.directory, name), 'testsrc=s=64x48:d=2', options))
  await desk.put('assets/a.png', media('a.png', '-frames:v', '1'), 'image/png')
  await desk.put('assets/b.mp4', media('b.mp4'), 'video/mp4')
  const references = [
    { dataType: 'IMAGE', value: { url: 'assets/a.png' }, name: 'Fox\n' },
    { dataType: 'STRING', value: ' a tale ' },
    { dataType: 'VIDEO', value: { url: 'assets/b.mp4' } },
  ]
  // names a file that exists, which must not be read
  const systemPrompt = import.meta.filename
  // Reference indexes count from one, so 3 is the film. The failure comes once, after the
  // thinking, and must leave no trace in the text.
  const script = `${call('inspectReference', { referenceIndex: 3, timestamps: [1] })}\n!think hm\n!fail 500 once\n!say Once upon`
  const run = generate(script, { references, systemPrompt })
  expect(await run).toEqual({ text: 'Once upon' })

  // `toMatchObject` compares the length of an array too, so besides status these five are all the
  // events, with no `retry` among them: no text had been said when the reply failed.
  expect(run.events.filter(({ type }) => type !== 'status')).toMatchObject([
    { type: 'toolStart', name: 'inspectReference' },
    { type: 'toolEnd', isError: false, result: expect.stringContaining('"frameCount":1') },
    { type: 'reasoning', delta: 'hm' },
    { type: 'text', delta: 'Once' },
    { type: 'text', delta: ' upon' },
  ])
  const asked = desk.asked.at(-1)!
  expect(asked.instructions).toBe(`${systemPrompt}\n\n使用和用户相同的语言进行回复。`)
  const [words, manifest] = spokenIn(asked)[0]!.split('\nreferenceManifest=')
  // The text is the second reference, hence `{{ref 2}}`, and its outer spaces are trimmed. The
  // picture and the film add no words here.
  expect(words).toBe(`${script}\n\n{{ref 2}} a tale`)
  expect(JSON.parse(manifest!)).toMatchObject([
    { name: 'Fox', imageNumber: 1 },
    { type: 'text' },
    { frameCount: 32 },
  ])
  // One image for the picture and 32 for the frames of the film make 33.
  expect(JSON.stringify(asked.input[0]).match(/input_image/g)).toHaveLength(33)
})

test('an edit of a stage must be checked before the turn may end', async () => {
  const tools = [
    tool('editDocument', () => ({ applied: 1 })),
    tool('readDocument', () => ({ valid: true })),
    tool('readStage', () => Promise.reject(new Error('No stage'))),
  ]
  const edit = call('editDocument')
  const checked = generate(
    [call('readStage'), edit, call('readDocument', { section: 'scene' }), '!say Done'].join('\n'),
    { tools },
  )
  expect(await checked).toEqual({ text: 'Done' })
  // A tool that throws doesn't fail the turn: its message becomes the result of the call.
  expect(checked.events).toContainEqual(
    expect.objectContaining({ name: 'readStage', isError: true, result: 'No stage' }),
  )

  // Here nothing reads the document after the edit. The model is reminded to check, says only that
  // it is done, and the turn is rejected.
  const unchecked = generate(`${edit}\n!say Done`, { tools })
  await expect(unchecked).rejects.toThrow('操作未完成，请重试。')
  expect(unchecked.events).toContainEqual({ type: 'status', message: '正在检查修改结果并补全草稿…' })
  expect(spokenIn(desk.asked.at(-1)!).at(-1)).toMatch(/^本轮修改尚未完成检查/)
})

test('a turn that is stopped in a tool asks the model nothing more', async () => {
  const stop = new AbortController()
  const asked = desk.asked.length
  const run = generate(`${call('readStage')}\n!say never`, {
    tools: [tool('readStage', () => stop.abort())],
    signal: stop.signal,
  })
  await expect(run).rejects.toMatchObject({ name: 'AbortError' })
  // A second turn runs to its end before the count, which gives a stray request of the stopped
  // turn time to show. The two expected are the one that called the tool and this one.
  await generate('!say next')
  expect(desk.asked).toHaveLength(asked + 2)
})

// The third column need only be a part of the message, as `toThrow` looks for a string within it.
// Nine references are one more than allowed.
test.each([
  ['!fail 402', {}, '这次生成未完成，请稍后重试'],
  ['hello', { tools: [tool('bash', () => 0)] }, '节点工具定义有误，请重新打开节点'],
  ['hello', { references: [{ dataType: 'AUDIO', value: { url: 'a.mp3' } }] }, '引用素材格式无效'],
  ['hello', { references: Array(9).fill({ dataType: 'STRING', value: 'a' }) }, '每次最多引用 8 项素材'],
  [' ', {}, '请先输入内容'],
])('%s fails in plain words (%#)', (prompt, more, words) =>
  expect(generate(prompt, more)).rejects.toThrow(words),
)

test('who hears no answer is told that it may have been paid', async () => {
  vi.spyOn(desk.asked, 'push').mockImplementationOnce(() => {
    throw new TypeError('terminated') // as does a connection that breaks behind the request
  })
  await expect(generate('hello')).rejects.toThrow('没有收到模型的回答，这次可能已经扣费')
})

test('a line may arrive in pieces, but a stream must end with done', async () => {
  // Each byte becomes a chunk of its own, so the three bytes of 狐 arrive apart and must be joined
  // before they are decoded. The empty line yields no event, and the last line is read although no
  // line break follows it.
  const bytes = new TextEncoder().encode('{"type":"text","delta":"狐"}\n\n{"type":"accepted"}')
  const body = new ReadableStream({
    start: stream => (bytes.forEach(byte => stream.enqueue(Uint8Array.of(byte))), stream.close()),
  })
  const events: unknown[] = []
  const reading = async () => {
    for await (const event of readNdjsonStream(new Response(body))) events.push(event)
  }
  await expect(reading()).rejects.toThrow('连接已中断，请重试')
  expect(events).toEqual([{ type: 'text', delta: '狐' }, { type: 'accepted' }])
})
