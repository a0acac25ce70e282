import { effectScope } from 'vue'
import { expect, test } from 'vitest'
import { z } from 'zod'
import { openTestGraph, textNode } from '#renderer/canvas/core/testing/test-graph'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import { canvasNodeTools, useNodeTools } from './node-tools.ts'

test('a node’s functions are found and called while its body is there', async () => {
  using canvas = openTestGraph([textNode('a', 0, { label: 'Fox' })], () => ({}))
  const { graph } = canvas
  const body = effectScope()
  const { register } = useNodeTools('a', graph)
  const tool = (name: string, answer: unknown) => ({
    name,
    description: ' 读取 ',
    parameters: z.object({ limit: z.number().max(9).optional() }),
    execute: () => answer,
  })
  body.run(() => {
    const replaced = register(tool('getText', 'old'))
    register(tool('getText', 'new'))
    replaced()
    register(tool('stop', undefined))
    expect(() => register(tool('GetText', ''))).toThrow('小驼峰')
    for (const wrong of [{ parameters: { limit: 9 } }, { execute: undefined }])
      expect(() => register({ ...tool('untyped', ''), ...wrong } as never)).toThrow('对象参数')
  })
  const tools = canvasNodeTools(graph)
  expect([...tools.list(['a', 'a', 'gone'], ['node:getText'])]).toMatchObject([
    { nodeId: 'a', nodeLabel: 'Fox', description: '读取', parameters: { type: 'object' } },
  ])
  const call = (name: string, args = {}) => tools.call({ nodeId: 'a', name, args })
  expect([await call('node:getText'), await call('node:stop')]).toEqual(['new', null])
  await expect(call('node:getText', { limit: 10 })).rejects.toThrow('Invalid arguments for node:getText')

  const version = tools.versionOf(['a'])
  body.stop()
  expect(tools.versionOf(['a'])).toBeGreaterThan(version)
  await expect(call('node:getText')).rejects.toThrow('节点未注册函数 node:getText')
})

test('a node that is replaced while it answers is neither copied nor deleted', async () => {
  using canvas = openTestGraph([textNode('a')], () => ({}))
  const { graph } = canvas
  const events = nodeEventsOf(graph, 'a')
  events.on('copy', () => ({ a: 1 }))
  events.on('copy', async () => ({ a: 2, b: 3 }))
  expect(await events.emit('copy')).toEqual({ a: 2, b: 3 })

  let deleted = false
  events.on('delete', () => void (deleted = true))
  events.on('save', () => {
    graph.removeNodes('a')
    graph.addNodes(textNode('a'))
  })
  await expect(events.emit('delete')).rejects.toThrow('节点已切换，请重新操作')
  expect(deleted).toBe(false)
})
