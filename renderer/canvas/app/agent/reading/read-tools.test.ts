import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import type { JsonRecord } from '#contracts/json'
import { openTestGraph, textNode, wire } from '#renderer/canvas/core/testing/test-graph'
import { useTextDocuments } from '#renderer/canvas/editing/texts/text-documents'
import { jsonSizeWithin } from './json-size.ts'
import { createCanvasReadTools } from './read-tools.ts'

type Answer = { nodes: JsonRecord[]; hasMore: boolean; nextCursor: string | null; [member: string]: unknown }

vi.spyOn(console, 'warn').mockReturnValue()

function openReader(nodes: object[]) {
  const canvases = Array.from({ length: 45 }, (_, at) => ({ id: `${at}.json`, name: String(at) }))
  return openTestGraph(nodes, graph => {
    const tools = createCanvasReadTools({
      graph,
      canvases: () => canvases,
      folders: () => ['a', 'b'],
      nodeTypes: () => [],
    })
    const read = async (name: string, args: JsonRecord = {}) => {
      const answer = await tools({ name, args }, 'board.json')
      expect(Buffer.byteLength(JSON.stringify(answer))).toBeLessThanOrEqual(65_536)
      return answer as Answer
    }
    async function readAll(name: string, args: JsonRecord) {
      const pages = [await read(name, args)]
      while (pages.at(-1)!.hasMore)
        pages.push(await read(name, { ...args, cursor: pages.at(-1)!.nextCursor }))
      return pages
    }
    return { read, readAll }
  })
}

test('paging reaches each of 5,000 nodes once, and a cursor lasts until the list changes', async () => {
  const nodes = Array.from({ length: 5000 }, (_, at) =>
    textNode(`n${at}`, at, { label: '狐'.repeat(at % 600) }),
  )
  using canvas = openReader(nodes)
  const pages = await canvas.readAll('findCanvasNodes', { limit: 100, canvasId: '', types: [] })
  expect(pages.flatMap(page => page.nodes.map(({ id }) => id))).toEqual(nodes.map(({ id }) => id))
  const nothing = await canvas.readAll('findCanvasNodes', { query: 'wolf' })
  expect(nothing.map(({ scanned }) => scanned)).toEqual([2000, 2000, 1000])

  const second = (more = {}) =>
    canvas.read('findCanvasNodes', { limit: 100, cursor: pages[0]!.nextCursor, ...more })
  canvas.graph.findNode('n3')!.position = { x: 9, y: 9 }
  expect((await second()).nodes[0]!.id).toBe('n100')
  expect((await second({ cursor: 'null' })).nodes[0]!.id).toBe('n0')
  await expect(second({ query: 'n' })).rejects.toThrow('分页游标失效')
  canvas.graph.addNodes(textNode('new') as never)
  await expect(second()).rejects.toThrow('分页游标失效')
})

test('a text that has not been shown yet is read for whoever asks; one without its file is left out', async () => {
  const texts = ['fox', 'gone'].map(id => textNode(id, 0, { textPath: `assets/${id}/content.md` }))
  using canvas = openReader(texts)
  const readTextSnapshot = async (path: string) => {
    if (path.includes('gone')) throw new Error('no file')
    return { text: 'A fox.', revision: '1' }
  }
  const files = { readTextSnapshot, writeText: vi.fn() }
  const scope = effectScope()
  scope.run(() =>
    useTextDocuments(
      canvas.graph,
      () => files,
      () => false,
      () => undefined,
    ),
  )
  const { nodes } = await canvas.read('getCanvasNodes', { nodeIds: ['fox', 'gone'], fields: ['outputs'] })
  expect(nodes.map(({ outputs }) => outputs)).toEqual([
    { text: expect.objectContaining({ value: 'A fox.' }) },
    {},
  ])
  scope.stop()
})

test('a node with a megabyte of data comes cut, and each cut says where to go on', async () => {
  const prompt = '雪\u0001'.repeat(500_000)
  const wide = Object.fromEntries(Array.from({ length: 300 }, (_, at) => [`key${at}`, prompt.slice(0, 2000)]))
  using canvas = openReader([textNode('big', 0, { prompt, list: [0, 1, 2, 3], wide })])
  const read = async (args: JsonRecord) =>
    (await canvas.read('getCanvasNodes', { nodeIds: ['big'], ...args })).nodes[0]!

  const whole = await read({ fields: ['data', 'label'], valueLimit: 100, textLimit: 4000 })
  expect(whole.truncated).toContainEqual({
    path: ['data', 'prompt'],
    reason: 'text',
    total: 1_000_000,
    nextOffset: 4000,
  })
  expect(whole.truncated).toContainEqual({ path: ['label'], reason: 'budget' })
  expect(await read({ path: ['data', 'prompt'], textOffset: 999_998 })).toMatchObject({
    value: '雪\u0001',
    truncated: [{ reason: 'text', total: 1_000_000 }],
  })
  expect(await read({ path: ['data', 'list'], valueOffset: 1, valueLimit: 2 })).toMatchObject({
    value: [1, 2],
    truncated: [{ reason: 'entries', total: 4, nextOffset: 3 }],
  })
  expect((await read({ fields: ['data'], dataKeys: ['list', 'none'] })).data).toEqual({ list: [0, 1, 2, 3] })
  await expect(read({ path: ['data', 'constructor'] })).rejects.toThrow(
    '节点 big 不存在路径 data.constructor',
  )
  await expect(read({ path: ['data', 'list'], textOffset: 1 })).rejects.toThrow('textOffset 仅用于')
})

test('nodes are found by their groups, and edges by their ends', async () => {
  const inside = (id: string, parentNode: string) => ({ ...textNode(id, 10), parentNode })
  using canvas = openReader([textNode('outer', 100), inside('inner', 'outer'), inside('deep', 'inner')])
  canvas.graph.setEdges([wire('outer', 'inner'), wire('inner', 'deep')])
  const found = async (args: JsonRecord) =>
    (await canvas.read('findCanvasNodes', args)).nodes.map(({ id }) => id)
  expect(await found({ parentIds: [null] })).toEqual(['outer'])
  expect(await found({ parentIds: ['outer'], includeDescendants: true })).toEqual(['inner', 'deep'])
  expect((await canvas.read('getCanvasNodes', { nodeIds: ['deep'] })).nodes[0]!.position).toEqual({
    x: 120,
    y: 0,
  })
  expect(
    await canvas.read('getCanvasEdges', { nodeIds: ['inner', 'gone'], direction: 'incoming' }),
  ).toMatchObject({
    edges: [{ id: 'outer-inner' }],
    ignoredNodeIds: ['gone'],
  })
})

test('the lists of the overview share one cursor, and another canvas’s id is only noted', async () => {
  using canvas = openReader([])
  const pages = await canvas.readAll('getCanvas', {
    include: ['canvases', 'folders'],
    canvasId: 'other.json',
  })
  expect(pages).toMatchObject([
    {
      id: 'board.json',
      canvasIdMismatch: true,
      canvases: { length: 30 },
      folders: ['a', 'b'],
      canvasCount: 45,
    },
    { canvases: { length: 15 }, folders: [] },
  ])
})

test('sizes are those of the JSON text, and what JSON can’t hold is too large', () => {
  const value = { 狐: ['"\n🦊', 1.5, null, undefined, [], {}], gone: undefined, yes: true }
  expect(jsonSizeWithin(value)).toBe(Buffer.byteLength(JSON.stringify(value)))
  const circle: unknown[] = []
  circle.push(circle)
  for (const odd of [circle, new Date(), new Map()]) expect(jsonSizeWithin(odd, 100)).toBeGreaterThan(100)
})
