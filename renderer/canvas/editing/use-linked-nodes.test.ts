import { expect, test, vi } from 'vitest'
import { openTestGraph, textNode } from '#renderer/canvas/core/testing/test-graph'
import { useLinkedNodes } from './use-linked-nodes.ts'

test('new nodes stand beside the one that they are joined to, in its group', async () => {
  vi.stubGlobal('addEventListener', () => {}) // nobody types or pastes here
  vi.stubGlobal('document', { addEventListener: () => {} })
  vi.stubGlobal('CSS', { escape: String })
  vi.stubGlobal('HTMLElement', class {})
  vi.stubGlobal('requestAnimationFrame', () => {})
  const group = { id: 'g', type: 'canvasGroup', position: { x: 5, y: 5 } }
  using canvas = openTestGraph([group, { ...textNode('a', 10), parentNode: 'g' }], useLinkedNodes, {
    batchCanvasHistory: async work => work(),
  })
  const source = canvas.graph.findNode('a')!
  expect(canvas.canLink(source, 'remote-textNode')).toBe(true)
  expect(canvas.canLink(source, 'remote-imageNode')).toBe(false)

  const right = await canvas.createLinked(source, 'remote-textNode')
  source.dimensions = { width: 300, height: 100 }
  const next = await canvas.createLinked(source, 'remote-textNode')
  const left = await canvas.createUpstream(source, 'remote-textNode', { id: 'left' })
  expect([right, next, left].map(({ position }) => position.x)).toEqual([730, 430, -460])
  expect(next.position.y).toBe(right.position.y + 60) // clear of it
  expect([right, next, left].every(({ parentNode }) => parentNode === 'g')).toBe(true)
  expect([right, next].map(({ data }) => data.label)).toEqual(['文本节点 1', '文本节点 2'])
  expect(canvas.graph.edges.value.map(edge => [edge.source, edge.target])).toEqual([
    ['a', right.id],
    ['a', next.id],
    ['left', 'a'],
  ])
  expect(canvas.graph.getSelectedNodes.value).toEqual([next])
  left.dimensions = { width: 350, height: 160 }
  const { position } = await canvas.createUpstream(source, 'remote-textNode')
  expect(position).toEqual({ x: left.position.x, y: left.position.y + 200 })
})
