/*
 * Checks that a stored assistant message with two tools, one finished and one interrupted, becomes
 * a reply with two calls followed by matching results.
 */
import { expect, test } from 'vitest'
import { modelHistory } from './model-history.ts'

test('each result answers its call under the name and id of that call', () => {
  const tools = [
    { id: 'a', name: 'addCanvas', args: '{"name":"Shots"}', result: { id: 'x.json' } },
    { id: '', name: 'listFiles', status: 'interrupted' },
  ]
  const parts = tools.map(tool => ({ type: 'tool', tool }))
  const messages = [{ id: 'm', role: 'assistant', content: '', parts }] as never
  const [reply, ...results] = modelHistory({ messages })
  expect(reply).toMatchObject({ role: 'assistant', stopReason: 'toolUse' })
  // The ids are taken from the reply itself, since the second tool has an empty one: the test asks
  // only that call and result agree, in the same order.
  const calls = (reply!.content as { id: string; name: string }[]).map(({ id, name }) => [id, name])
  expect(calls.map(([, name]) => name)).toEqual(['addCanvas', 'listFiles'])
  expect(results).toMatchObject(
    calls.map(([toolCallId, toolName]) => ({ role: 'toolResult', toolCallId, toolName })),
  )
})
