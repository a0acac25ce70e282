/*
 * Checks how messages become transcript rows, what folds or drops out on the way, and how pages of
 * older history join a view that slides. The builders use a message's id as its text or tool name,
 * so a list of ids tells which rows came out and in what order.
 */
import { expect, test } from 'vitest'
import type { AgentChatMessage, AgentToolCall } from '#contracts/agent/chat-message'
import type { ConversationView } from '#contracts/agent/conversation-view'
import { createInput } from '#renderer/agent-chat/drafts/conversation-draft'
import { NO_HISTORY, withPage, withView } from '#renderer/agent-chat/conversation/shown-history'
import { replyText, transcriptGroups } from './transcript-groups.ts'
import { activitySummary, thinkingLabel, visibleParts } from './visible-parts.ts'

const user = (id: string): AgentChatMessage => ({ id, role: 'user', content: id })
const said = (id: string, more = {}): AgentChatMessage => ({ id, role: 'assistant', content: id, ...more })
/**
 * The content stays empty, so that a step never counts as words of the agent when a reply's `item`
 * and text are picked.
 */
const step = (name: string, more: Partial<AgentToolCall> = {}): AgentChatMessage => ({
  ...said(name, { content: '' }),
  parts: [{ id: name, type: 'tool', tool: { id: name, name, status: 'success', ...more } }],
})

test('a reply is one row, whose reads fold into one line across its messages', () => {
  const spawn = step('subagent', { args: { action: 'spawn' }, result: '{"tasks":[{"file":"own"}]}' })
  const [, reply, ...rest] = transcriptGroups(
    [
      ...[user('u'), step('read'), step('grep'), step('ls'), step('write'), spawn],
      step('subagent', { args: { action: 'wait' } }),
      ...[
        said('hidden', { report: { file: 'own' } }),
        said('shown', { report: { file: 'other' } }),
        said('end'),
      ],
    ],
    [],
  )
  const lines = reply!.items
    .flatMap(visibleParts)
    .map(part => (part.type === 'tools' ? activitySummary(part.tools) : part.id))
  // `read` and `ls` are the two reads, `grep` the search. The successful `wait` shows nothing, and
  // the report on `own` is dropped because the step that spawned it stands for it.
  expect(lines).toEqual(['读取 2 项，搜索 1 次', 'write', 'subagent', 'shown', 'end'])
  expect([reply!.id, reply!.item.id, replyText(reply!), rest]).toEqual(['reply:u', 'end', 'end', []])
})

test('only the row that has changed is a new one', () => {
  const settled = [user('a'), said('b'), user('c'), step('read')]
  const before = transcriptGroups([...settled, said('grow')], [])
  const after = transcriptGroups([...settled, said('growing')], [])
  // The last reply still begins with the same `read` object, but its second message is a new one.
  expect(after.map((group, at) => group === before[at])).toEqual([true, true, true, false])
})

test('only a steering message stands at the end, until the transcript has it', () => {
  const inputs = [
    { id: 'a' },
    { id: 'b' },
    { id: 'c', mode: 'followUp' as const },
    { id: 'd', status: 'failed' as const },
  ]
  const rows = transcriptGroups([user('a')], inputs.map(createInput))
  // `a` is in the transcript already, while `c` and `d` stand aside.
  expect(rows.map(({ id, pending }) => [id, pending])).toEqual([
    ['a', undefined],
    ['b', true],
  ])
})

test('thinking is timed in whole seconds', () =>
  expect([75, 0.2].map(seconds => thinkingLabel(false, seconds))).toEqual([
    '已思考 1 分 15 秒',
    '已思考 1 秒',
  ]))

test('older pages stay while the view slides, and go when they no longer fit', () => {
  const view = (ids: string, historyRevision = 0) =>
    ({ messages: [...ids].map(user), historyCursor: ids[0], historyRevision }) as ConversationView
  const page = { messages: [...'ab'].map(user), historyCursor: null, historyRevision: 0 }
  const told = ({ messages, cursor }: typeof NO_HISTORY) =>
    `${messages.map(({ id }) => id).join('')} ${cursor}`

  const first = withView(NO_HISTORY, view('cd'), false)
  const paged = withPage(withView(first, view('de'), true), 'c', page)
  // `ef` shares `e` with what is kept, so the older messages stay in front.
  expect(told(withView(paged, view('ef'), false))).toBe('abcdef null')
  expect(told(withView(paged, view('xy'), false))).toBe('xy x')
  // Another revision drops them, though the messages overlap.
  expect(told(withView(paged, view('de', 1), false))).toBe('de d')
  // The page continues from `c`, but the cursor has moved to `d`.
  expect(told(withPage(withView(first, view('de'), false), 'c', page))).toBe('de d')
  expect(told(withPage(first, 'c', { ...page, historyRevision: 1 }))).toBe('cd c')
})
