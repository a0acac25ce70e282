import { expect, test, vi } from 'vitest'
import { useCanvasRecords } from '#renderer/canvas/core/graph/canvas-records'
import { useCanvasHistory, type CanvasHistory } from '#renderer/canvas/core/history/use-canvas-history'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { openTestGraph } from '#renderer/canvas/core/testing/test-graph'
import type { WorkspaceFileClient } from '#renderer/files'
import { useNewMediaBlock } from './use-new-media-block.ts'

const picture = {
  id: 'source',
  type: 'remote-imageNode',
  position: { x: 0, y: 0 },
  data: { handles: [{ id: 'image', type: 'source', dataType: 'IMAGE' }] },
}

function openCanvas(write: () => Promise<object>) {
  const files = { write, discard: vi.fn(async () => undefined) }
  let history!: CanvasHistory
  const canvas = openTestGraph(
    [picture],
    graph => {
      history = useCanvasHistory(graph, useCanvasRecords(graph), () => 'canvas')
      return { history, add: useNewMediaBlock(), beginWork: useCanvasWork() }
    },
    {
      batchCanvasHistory: work => history.batch(work),
      canvasOperationSignal: () => new AbortController().signal,
      workspaceFiles: () => files as object as WorkspaceFileClient,
    },
  )
  const file = new File(['pixels'], 'crop.png', { type: 'image/png' })
  const media = [{ file, label: 'Crop', size: { width: 200, height: 100 } }]
  const make = () =>
    canvas.add(canvas.beginWork(), { media, beside: canvas.graph.findNode('source')!, connectFrom: 'image' })
  return { ...canvas, files, make }
}

test('a picture made from another comes with its wire, as one step to undo', async () => {
  using canvas = openCanvas(async () => ({ revision: '1' }))
  const { graph, history, make } = canvas
  void make()
  await expect.poll(() => graph.edges.value).toHaveLength(1)
  const node = graph.nodes.value[1]!
  expect(node.data).toMatchObject({ label: 'Crop', outputs: { image: { dataType: 'IMAGE' } } })
  await history.undo()
  expect([graph.nodes.value.length, graph.edges.value.length]).toEqual([1, 0])
  expect(history.canUndo.value).toBe(false)
})

test('a file that can’t be stored leaves no node and no folder', async () => {
  using canvas = openCanvas(() => Promise.reject(new Error('disk')))
  await expect(canvas.make()).rejects.toThrow('disk')
  expect(canvas.graph.nodes.value).toHaveLength(1)
  expect(canvas.files.discard).toHaveBeenCalledOnce()
})
