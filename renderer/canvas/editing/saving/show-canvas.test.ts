import { expect, test } from 'vitest'
import type { CanvasDocument } from '#creative-core/canvas-document'
import { openTestGraph, textNode } from '#renderer/canvas/core/testing/test-graph'
import { showCanvas } from './show-canvas.ts'

test('a body that keeps the data of its node sees what others have stored', () => {
  using canvas = openTestGraph([textNode('a', 0, { label: 'old', gone: 1 })], () => ({}))
  const { data } = canvas.graph.findNode('a')!
  const { handles } = data
  const stored = textNode('a', 0, { added: true, label: 'new' })
  showCanvas(canvas.graph, { nodes: [stored], edges: [] } as object as CanvasDocument)
  expect(JSON.stringify(data)).toBe(JSON.stringify(stored.data))
  expect(data.handles).toBe(handles)
})
