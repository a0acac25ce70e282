/*
 * Runs whole conversations against a sample model that obeys the script in the prompt: lines such
 * as `!say`, `!long` or `!fail`, and tool calls written by `call`. Each test drives a chat through
 * the shared desk, waits on its view, and then compares three things that must agree: what the
 * view shows, what the model was last asked, and what a fresh read returns. Since requests are
 * collected in one list for the whole desk, a test checks the latest one right after the turn it
 * belongs to.
 */
import { randomUUID } from 'node:crypto'
import { describe, expect, test, vi } from 'vitest'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import type { AgentConversationView } from '#contracts/agent/conversation-view'
import { startTextVendor } from '#tests/support/text-vendor'
import { call, type TestChat, toolCalls } from '#tests/support/agent-client'
import { spokenIn, useAgentDesk } from '#tests/support/agent-desk'
import { seededRandom } from '#tests/support/seeded-random'

// Hoisted above the imports, so the shorter wait is already set when a module reads it while
// loading. The late answer below depends on it.
vi.hoisted(() => vi.stubEnv('QUOR_AGENT_QUESTION_WAIT_MS', '4000'))
const desk = useAgentDesk()

const texts = ({ messages }: AgentConversationView) => messages.map(({ content }) => content)
const lastAsked = () => spokenIn(desk.asked.at(-1)!)
const question = call('askUser', { title: 'Style', question: 'Which?', options: ['a', 'b'] })
/**
 * The latest question is taken, since the calls of earlier ones stay in the view.
 */
const openQuestion = (chat: TestChat) =>
  chat.until(view => toolCalls(view).findLast(tool => tool.question)?.question)
/**
 * Outlasts the tests that use it, so the turn or sub-agent is still running when it gets stopped.
 */
const slow = '!slow 600\n!say never'

/**
 * The chat's view grows out of patches, while `get` builds one anew. Each try fetches again, so a
 * write that comes late doesn't fail the comparison.
 */
async function expectPatchesToMatch(chat: TestChat) {
  const fresh = async () => (await desk.ask('GET', `get?sessionFile=${chat.file}`)).data
  await vi.waitFor(async () => expect(chat.view()).toEqual(await fresh()), 30_000)
}

describe('a turn', () => {
  test('thinks, uses a tool and answers; the same input twice is one message', async () => {
    await desk.put('notes/long.txt', 'line\n'.repeat(15_000), 'text/plain')
    await desk.ask('POST', '/api/imagine/personalization', { document: 'memory', content: 'Likes foxes' })
    const chat = await desk.open()
    const inputId = randomUUID()
    const prompt = `!think hm\n${call('readWorkspaceFile', { path: 'notes/long.txt' })}\n!say Read it`
    await chat.say(prompt, { inputId })

    expect(chat.view().messages).toMatchObject([
      { id: inputId, role: 'user', content: prompt },
      {
        parts: [
          { type: 'thinking', content: 'hm' },
          { tool: { name: 'readWorkspaceFile', status: 'success' } },
        ],
      },
      { content: 'Read it', streaming: false },
    ])
    // The file has 5 × 15,000 = 75,000 characters. The view keeps 8000 of them, while the model
    // gets the whole text.
    expect(toolCalls(chat.view())[0]!.result).toHaveLength(8000)
    const { instructions, input, tools } = desk.asked.at(-1)!
    expect(JSON.parse(String(input.at(-1)!.output)).text).toHaveLength(75_000)
    expect(instructions).toContain('已知用户偏好：\nLikes foxes')
    const offered = tools!.map(({ name }) => name)
    expect(offered).toEqual(expect.arrayContaining(['askUser', 'subagent', 'ffmpeg', 'webSearch']))
    // This prompt names no canvas, so `getCanvas` isn't offered; the later prompt with `a.json`
    // gets it. `report` is for sub-agents, whose scripts call it further down.
    expect(offered.filter(name => ['getCanvas', 'report', 'bash', 'subAgent'].includes(name))).toEqual([])

    // The repeated id is reported as applied although the words differ. The first turn left three
    // messages, so `slice(3)` below would begin with `other words` if they had been taken in.
    expect((await chat.send('other words', { inputId })).data).toMatchObject({ status: 'applied' })
    await chat.say('Plain words', { memoryEnabled: false, canvas: { id: 'a.json' } })
    expect(desk.asked.at(-1)!.instructions).not.toContain('Likes foxes')
    expect(desk.asked.at(-1)!.tools).toContainEqual(expect.objectContaining({ name: 'getCanvas' }))
    expect(texts(chat.view()).slice(3)).toEqual(['Plain words', expect.stringContaining('sample model')])
    expect(chat.view()).toMatchObject({ name: prompt.slice(0, 80), canvasId: 'a.json', lastFailure: null })
    await expectPatchesToMatch(chat)
  })

  test('is steered, followed up and stopped; what waited is paused until it is sent again', async () => {
    const chat = await desk.open()
    await chat.send('!long 100000')
    // Once the first word is there the turn surely runs, so the next inputs meet a busy
    // conversation.
    await chat.until(({ messages }) => messages[1]?.content)
    const steer = await chat.send('!say steered')
    const follow = await chat.send('!say followed', { whenBusy: 'followUp' })
    const third = await chat.send('!say withdrawn')
    expect([steer.data, follow.data]).toMatchObject([
      { mode: 'steer' },
      { status: 'queued', mode: 'followUp' },
    ])
    const change = async (inputId: string, action: string) =>
      (await chat.about('POST', 'native/input', { inputId, action })).data
    // An input that waits can still change its mode, and can still be withdrawn afterwards.
    expect(await change(third.inputId, 'followUp')).toEqual({ status: 'queued', mode: 'followUp' })
    expect(await change(third.inputId, 'withdraw')).toEqual({ status: 'aborted' })
    // While a turn runs, its messages can't be deleted.
    expect(await chat.about('DELETE', 'message', { replyTo: chat.view().messages[0]!.id })).toMatchObject({
      status: 409,
    })

    await chat.about('POST', 'native/stop')
    await chat.until(({ running, pendingInputs }) => !running && !pendingInputs.length)
    expect(chat.view().messages[1]).toMatchObject({
      content: expect.stringMatching(/^word1/),
      error: '本轮已停止，已完成的内容保留。',
    })
    // Both waiting inputs move from pending to paused and keep their order; the withdrawn one
    // doesn't come back.
    expect(chat.view().pausedInputs.map(({ id }) => id)).toEqual([steer.inputId, follow.inputId])

    await change(steer.inputId, 'withdraw')
    expect((await chat.say('!say followed', { resumeInputId: follow.inputId })).content).toBe('followed')
    // the model can go on from where it was stopped
    expect(lastAsked()).toEqual(['!long 100000', chat.view().messages[1]!.content, '!say followed'])
    // A paused input can be resumed once. The second try is a conflict and adds no message.
    expect(await chat.send('again', { resumeInputId: follow.inputId })).toMatchObject({ status: 409 })
    await chat.until(({ pausedInputs }) => !pausedInputs.length)
    await expectPatchesToMatch(chat)
  })

  test('says that it was stopped, also before its first word', async () => {
    const chat = await desk.open()
    await chat.say('!say hello')
    const read = chat.view().contextUsage.tokens
    await chat.send(slow)
    // Three messages are the first exchange and the slow prompt: the model has not said a word,
    // and no answer is shown yet. The stop itself adds the fourth.
    await chat.until(({ running, messages }) => running && messages.length === 3)
    await chat.about('POST', 'native/stop')
    await chat.until(({ messages }) => messages.length === 4)
    const stopped = { content: '', error: '本轮已停止，已完成的内容保留。' }
    // The broken turn read nothing that was counted, so the token count is still that of the first
    // answer.
    expect(chat.view()).toMatchObject({
      running: false,
      messages: [{}, {}, {}, stopped],
      contextUsage: { tokens: read },
    })
    await chat.say('!say again')
    // The empty stopped answer is shown but not sent to the model, so two prompts follow each
    // other.
    expect(lastAsked()).toEqual(['!say hello', 'hello', slow, '!say again'])
  })

  test('goes on without its observer, and takes input only from somebody who observes', async () => {
    const first = await desk.open()
    await first.send('!long 200')
    await first.send('!say next', { whenBusy: 'followUp' })
    first.leave()
    // `none` names no paused input, so a try made before the server notices the departure isn't
    // taken as a new message. Polling goes on until the refusal is the one for a lost connection.
    const refusal = async () => (await first.send('lost', { resumeInputId: 'none' })).error
    await expect.poll(refusal).toBe('对话连接已断开，请重新连接后再发送')
    const second = await desk.open(first.file)
    await second.until(view => texts(view).includes('next'))
    // The long answer reached its last word although nobody was watching.
    expect(texts(second.view())[1]).toMatch(/word200$/)
  })

  // Each row replaces one field of an otherwise valid message. The refusal of `minimal` speaks of
  // the model's own levels, which differs from the wording for a level that doesn't exist at all.
  test.each([
    [{ inputId: 'short' }, '消息编号无效'],
    [{ prompt: ' ' }, '请先输入内容'],
    [{ whenBusy: 'later' }, '消息处理方式无效'],
    [{ memoryEnabled: 1 }, '记忆开关必须为布尔值'],
    [{ sessionFile: '../x.json' }, '对话文件无效'],
    [{ modelId: '' }, '请先选择模型'],
    [{ modelId: 'unknown' }, '不支持的文本模型'],
    [{ thinkingLevel: 'minimal' }, '当前模型不支持这个思考深度，请选择模型提供的档位'],
  ])('is refused for %j', async (body, error) => {
    const chat = await desk.open()
    expect(await chat.send('hello', body)).toMatchObject({ status: 422, error })
  })
})

test('a question is answered by its card, by a steering message, or too late', async () => {
  const chat = await desk.open()
  await chat.send(question)
  const { callId } = await openQuestion(chat)
  const answer = (body: object) => desk.ask('POST', 'native/answer', { callId, ...body })
  // A refused answer leaves the question open: the one two lines further down is still accepted.
  expect(await answer({ answer: 'x'.repeat(64_000) })).toMatchObject({ status: 422 })
  // A call belongs to its conversation, so naming another one's file is forbidden even with the
  // right `callId`.
  expect(await answer({ sessionFile: (await desk.open()).file, answer: 'a' })).toMatchObject({ status: 403 })
  expect((await answer({ answer: 'a' })).data).toEqual({ answer: 'a' })
  await chat.until(({ running }) => !running)
  expect(texts(chat.view()).at(-1)).toContain('{"answer":"a"}')
  // The first answer stands, and a later one is told what it was.
  expect((await answer({ answer: 'b' })).data).toEqual({ answer: 'a' })

  await chat.send(question)
  await openQuestion(chat)
  // With a question open, a steering message becomes its answer, word for word, and is applied at
  // once. The model then also acts on the script in it.
  expect((await chat.send('!say in my words')).data.status).toBe('applied')
  await chat.until(view => !view.running && texts(view).includes('in my words'))
  expect(toolCalls(chat.view())[1]!.result).toBe('{"answer":"!say in my words"}')

  await chat.send(question)
  const late = await openQuestion(chat)
  await chat.until(({ running }) => !running)
  // The wait was 4 seconds, yet it is given as 1 minute and not as 0.
  expect(JSON.parse(toolCalls(chat.view())[2]!.result!)).toMatchObject({ unanswered: true, waitedMinutes: 1 })
  // Too late is no error: the card learns that the question is closed.
  expect((await answer({ callId: late.callId, answer: 'a' })).data).toEqual({ closed: true })
})

describe('sub-agents', () => {
  const spawn = (name: string, message: string) => call('subagent', { action: 'spawn', name, message })
  // The sample model fills these in from earlier results: `$1` is the result of the first call, so
  // `first` is the file of the first sub-agent spawned.
  const [first, second] = ['$1.tasks.0.file', '$2.tasks.0.file']

  test('are sent to, waited for and stopped one by one', async () => {
    const chat = await desk.open()
    await chat.say(
      [
        spawn('Quick', `${call('report', { content: 'half way' })}\n!say one`),
        spawn('Slow', slow),
        call('subagent', { action: 'wait', files: [first] }),
        call('subagent', { action: 'send', file: first, message: '\n!say two' }),
        call('subagent', { action: 'wait', files: [first] }),
        call('subagent', { action: 'stop', file: second }),
        call('subagent', { action: 'status' }),
        '!say All done',
      ].join('\n'),
    )
    // The results follow the order of the calls from 0: index 2 is the first wait, and index 6 the
    // status after the second message and the stop.
    const results = toolCalls(chat.view()).map(({ result }) => JSON.parse(result!))
    expect(results[2].tasks).toMatchObject([{ status: 'completed', result: 'one' }])
    expect(results[6].tasks).toMatchObject([{ status: 'completed', result: 'two' }, { status: 'cancelled' }])
    // Two of the reports are the ends of the two runs of `Quick`, and one was sent by hand. The
    // cancelled sub-agent reports nothing.
    expect(
      chat
        .view()
        .messages.filter(({ report }) => report)
        .map(({ content }) => content),
    ).toEqual(['half way', 'one', 'two'])
    expect(lastAsked().filter(text => text.startsWith('子任务上报'))).toHaveLength(3)
    await expectPatchesToMatch(chat)

    const children = chat.view().subAgents.map(({ file }) => file)
    const listed = (await desk.ask('GET', 'list')).data.map(({ file }: { file: string }) => file)
    expect([chat.file, ...children].map(file => listed.includes(file))).toEqual([true, false, false])
    // Files reach the disk a little later than the view. Without this wait, the check after the
    // deletion could pass simply because nothing had been written yet.
    await vi.waitFor(async () => expect(await desk.paths()).toEqual(expect.arrayContaining(children)), 30_000)
    expect((await chat.about('DELETE', 'delete')).data.files).toEqual([chat.file, ...children])
    expect((await desk.paths()).filter(path => [chat.file, ...children].includes(path))).toEqual([])
    expect(await desk.ask('GET', `get?sessionFile=${children[0]}`)).toMatchObject({ status: 404 })
  })

  test('go on when a waiting parent is steered, and stop with it', async () => {
    const chat = await desk.open()
    // The wait shows an interim result while its tasks run, so this holds only when the parent is
    // really held up in it.
    const waiting = (view: AgentConversationView) =>
      toolCalls(view).at(-1)?.result?.includes('"running"') && view.running
    await chat.send(
      [spawn('A', slow), spawn('B', slow), call('subagent', { action: 'wait', files: [first, second] })].join(
        '\n',
      ),
    )
    await chat.until(waiting)
    const files = chat.view().subAgents.map(({ file }) => file)
    await chat.send(
      [spawn('C', '!slow 1\n!say quick'), call('subagent', { action: 'wait', files })].join('\n'),
    )
    // Three calls from the first message and two from the steering one make five.
    await chat.until(view => toolCalls(view).length === 5 && view.subAgents[2]?.status === 'completed')
    // Index 2 is the first wait: steering ended it early, with its tasks still pending and not
    // cancelled.
    expect(JSON.parse(toolCalls(chat.view())[2]!.result!)).toMatchObject({ pending: true })

    await chat.about('POST', 'native/stop')
    // The stop reaches the two that still ran; the one that had finished keeps its status.
    await chat.until(
      view => view.subAgents.map(({ status }) => status).join() === 'cancelled,cancelled,completed',
    )
    // the report that waited for the parent's next step doesn't block it
    expect(
      await chat.about('DELETE', 'message', { replyTo: chat.view().messages[0]!.entryId }),
    ).toMatchObject({ status: 200 })
  })

  test('stop when the message that ordered them is written anew', async () => {
    const chat = await desk.open()
    await chat.say('!say before')
    await chat.say([spawn('Kept', slow), '!say ok'].join('\n'))
    await chat.say([spawn('Gone', slow), '!say ok'].join('\n'))
    const statuses = (view: AgentConversationView) => view.subAgents.map(({ status }) => status).join()
    await chat.until(view => statuses(view) === 'running,running')
    // The last user message is the one that ordered `Gone`. `Kept` was ordered by the message
    // before, which stays, and so it runs on.
    const { entryId: resendFrom } = chat.view().messages.findLast(({ role }) => role === 'user')!
    await chat.say('!say nothing', { resendFrom })
    await chat.until(view => statuses(view) === 'running,cancelled')
    // `Kept` would otherwise go on running after the test.
    await chat.about('POST', 'native/stop')
  })
})

test('after an edit, a deletion, a fork and a compaction the model reads exactly what is left', async () => {
  const chat = await desk.open()
  for (const word of ['one', 'two', 'three']) await chat.say(`!say ${word}`)
  // The ids are looked up in a given conversation, since a fork and the kept course have views of
  // their own.
  const idOf = (text: string, from = chat) =>
    from.view().messages.find(({ content }) => content === text)!.entryId

  await chat.say('!say drei', { resendFrom: idOf('!say three') })
  expect(lastAsked()).toEqual(['!say one', 'one', '!say two', 'two', '!say drei'])
  expect(desk.asked.at(-1)!.instructions).toContain('Quorvex')

  // Deleting a prompt takes its answer along, so `one` goes as well. Deleting only the answer
  // `drei` leaves its prompt in place.
  const { data: edited } = await chat.about('DELETE', 'message', {
    entryIds: [idOf('!say one'), idOf('drei')],
  })
  expect(texts(edited)).toEqual(['!say two', 'two', '!say drei'])
  await chat.say('!say four')
  expect(lastAsked()).toEqual(['!say two', 'two', '!say drei', '!say four'])

  const names = async () => (await desk.ask('GET', 'list')).data.map(({ name }: { name: string }) => name)
  const before = await names()
  await chat.say('!say four again', { resendFrom: idOf('!say two') })
  // Names taken just before the resend single out what it created: exactly one conversation, which
  // keeps the course as it was before the edit.
  const [kept, ...others] = (await names()).filter((name: string) => !before.includes(name))
  expect([kept, others]).toEqual([expect.stringMatching(/（修改前）$/), []])
  const row = (await desk.ask('GET', 'list')).data.find(({ name }: { name: string }) => name === kept)
  const course = await desk.open(row.file)
  expect(texts(course.view())).toEqual(['!say two', 'two', '!say drei', '!say four', 'four'])
  await course.say('!say on')
  expect(lastAsked()).toEqual(['!say two', 'two', '!say drei', '!say four', 'four', '!say on'])

  // A fork ends with the entry it is made from, so it holds `!say two` and `two` but nothing
  // later.
  const fork = await desk.open(
    (await course.about('POST', 'fork', { entryId: idOf('two', course) })).data.file,
  )
  await fork.say('!say apart')
  expect(lastAsked()).toEqual(['!say two', 'two', '!say apart'])
  expect(await chat.about('POST', 'fork', { entryId: idOf('two', fork) })).toMatchObject({ status: 404 })

  // 7 × 15,000 = 105,000 characters give the compaction something to sum up.
  await fork.say(`!say large\n${'filler '.repeat(15_000)}`)
  await fork.say('!say last')
  const compact = { action: 'compact', inputId: randomUUID() }
  const { taskId } = (await fork.send('', compact)).data
  // The same `inputId` returns the task already begun, so a repeated request doesn't compact
  // twice.
  expect((await fork.send('', compact)).data.taskId).toBe(taskId)
  await fork.until(view => view.lastCompaction && !view.compacting)
  // Right after a compaction the size of the context is unknown; the figures before and after are
  // checked once the model has answered again.
  expect(fork.view()).toMatchObject({
    lastCompaction: { status: 'completed', reason: 'manual' },
    contextUsage: { tokens: null },
  })
  await fork.say('!say after')
  expect(lastAsked()[0]).toContain('A sample summary')
  expect(lastAsked()).not.toContain('two')
  expect(fork.view().lastCompaction).toMatchObject({
    tokensBefore: expect.any(Number),
    tokensAfter: expect.any(Number),
  })
  await expectPatchesToMatch(fork)
})

test.each(['new', 'imported'])(
  'in a chat that is %s, the model reads what is shown, whatever was deleted, resent or forked; then it can be compacted',
  async origin => {
    // The seed is the length of the name, 3 for `new` and 8 for `imported`, so a failing run can
    // be repeated with the same choices.
    const random = seededRandom(origin.length)
    const one = <Item>(items: Item[]) => items[random(items.length)]!
    const old = ['old', 'older'].map((content, index) => ({
      id: content,
      role: ['user', 'assistant'][index],
      content,
    }))
    if (origin === 'imported') await desk.put('agent/long-ago.json', { messages: old })
    let chat = await desk.open(origin === 'imported' ? 'agent/long-ago.json' : undefined)
    // Messages imported from a plain file may have no `entryId`, and then go by their `id`.
    const idOf = ({ entryId, id }: AgentChatMessage) => entryId ?? id
    const expectToRead = async (prompt: string, more?: object) => {
      await chat.say(prompt, more)
      // The last text is the answer just given. All the others, in order, must be exactly what the
      // model was asked.
      expect(lastAsked()).toEqual(texts(chat.view()).slice(0, -1))
    }

    // The two picks of the first change may hit the same message, so the set leaves one or two
    // ids. Only a prompt can be resent, which is why the third filters by role.
    const changes = [
      (messages: AgentChatMessage[]) =>
        chat.about('DELETE', 'message', { entryIds: [...new Set([one(messages), one(messages)])].map(idOf) }),
      (messages: AgentChatMessage[]) => chat.about('DELETE', 'message', { replyTo: one(messages).id }),
      (messages: AgentChatMessage[]) =>
        expectToRead('!say anew', { resendFrom: idOf(one(messages.filter(({ role }) => role === 'user'))) }),
      async (messages: AgentChatMessage[]) => {
        const { data } = await chat.about('POST', 'fork', { entryId: idOf(one(messages)) })
        // The test goes on in the fork, so later changes pile up on earlier ones. Without data the
        // old chat stays.
        if (data) chat = await desk.open(data.file)
      },
      async () => {
        await chat.send('!long 100000')
        // Some text must have arrived before the stop, so that a partial answer is left in the
        // history.
        await chat.until(({ messages }) => messages.at(-1)?.streaming && messages.at(-1)!.content)
        await chat.about('POST', 'native/stop')
        await chat.until(({ running }) => !running)
      },
    ]
    for (let round = 0; round < 25; round++) {
      await expectToRead(`!say ${round}`)
      // `random(2)` is 0 or 1, so about half of the rounds change something. The view is read at
      // that moment, since the ids of the last round may be gone.
      if (random(2)) await one(changes)(chat.view().messages)
    }

    for (let round = 0; round < 3; round++) await chat.say(`!say large\n${'filler '.repeat(13_000)}`)
    // After `!say last` the last eight messages are three large exchanges and this one, so the
    // eighth from the end is the first large prompt.
    const remove = () => chat.about('DELETE', 'message', { entryIds: [idOf(chat.view().messages.at(-8)!)] })
    await expectToRead('!say last')
    await remove()
    await chat.send('', { action: 'compact' })
    await chat.until(({ lastCompaction, compacting }) => lastCompaction && !compacting)
    await chat.say('!say after')
    const read = lastAsked()
    expect(read[0]).toContain('A sample summary')
    // The second message from the end is `!say after`. It came after the summary, so resending it
    // leaves the summary in what the model reads.
    await chat.say('!say anew', { resendFrom: idOf(chat.view().messages.at(-2)!) })
    expect(lastAsked()).toEqual([...read.slice(0, -1), '!say anew'])
    // Now the eighth from the end is the second large prompt. With it gone the summary no longer
    // fits, and the next check expects all the shown texts in its place.
    await remove()
    await expectToRead('!say whole')
  },
)

test('a failure that passes leaves no trace; one that stays ends in plain words, without the key', async () => {
  const chat = await desk.open()
  await chat.say('!fail 500 once\n!say fine')
  // The first attempt failed, but the retry leaves neither an error nor an extra message.
  expect(chat.view()).toMatchObject({ messages: [{}, { content: 'fine' }], lastFailure: null })
  await chat.say('!cut\n!long 10')
  // Only the beginning is compared: what had come in before the cut is what must be kept.
  expect(texts(chat.view()).slice(2)).toEqual(['!cut\n!long 10', expect.stringMatching(/^word1 /)])

  const endings = {
    '!cut\n!long 10': [
      '模型连接中断，已收到的内容保留，可以继续。',
      '模型请求未完成，已收到的内容保留，可以继续。',
    ],
    '!fail 402': ['积分不足，请先充值后使用', '积分不足，请先充值后使用'],
  }
  // Each script has two wordings: the first is on the message itself, the second in the view's
  // `lastFailure`.
  for (const [script, [shown, words]] of Object.entries(endings)) {
    expect((await chat.say(script)).error).toBe(shown)
    await chat.until(({ lastFailure }) => lastFailure?.message === words)
  }

  // The short delay lets the next input queue up before the failure. While it waits, the failure
  // says that it is still in the queue; once it is withdrawn, the wording is the ordinary one.
  await chat.send('!slow 0.5\n!fail 500')
  const { inputId } = await chat.send('!say next')
  await chat.until(({ lastFailure }) => lastFailure?.message.includes('后续补充仍保留在队列'))
  await chat.about('POST', 'native/input', { inputId, action: 'withdraw' })
  await chat.until(
    ({ lastFailure }) => lastFailure?.message === '模型请求未完成，已收到的内容保留，可以继续。',
  )

  const key = 'sk-wrong-0123456789'
  const vendor = await startTextVendor()
  // Stops the vendor at the end of the test, also when an expectation fails.
  await using _vendor = { [Symbol.asyncDispose]: vendor.stop }
  // The vendor repeats the key in its error, so passing that text on would show it in the chat and
  // store it.
  vendor.reply = () => Response.json({ error: { message: `invalid_api_key: ${key}` } }, { status: 401 })
  const provider = {
    id: 'own',
    label: 'Own',
    protocol: 'openai-completions',
    apiUrl: vendor.origin,
    apiKey: key,
    models: [{ id: 'm' }],
  }
  const { id: providerId } = await desk.services.textProviders.save(provider)
  await chat.say('hello', { providerId, modelId: 'm' })
  await chat.until(({ lastFailure }) => lastFailure?.message === '模型账号验证未通过，请检查设置或重新登录。')
  // The conversation has to be on disk with this provider before the search, or an empty result
  // would prove nothing.
  await vi.waitFor(async () => expect((await desk.stored(chat.file)).providerId).toBe(providerId), 30_000)
  expect(await desk.filesHolding(key)).toEqual([])
})
