import { expect, test } from 'vitest'
import { createProjectFiles } from './project-files.ts'

test('a node’s text belongs to its canvas, not to a copy that was sent in the chat', async () => {
  const filePath = 'assets/story/content.md'
  const entries = ['Board.json', 'assets/chat/copy.json', filePath].map(path => ({
    path,
    type: 'file',
    revision: path,
  }))
  const files = { list: async () => ({ entries }), readText: async () => '{"quorvexCanvas":true}' }
  const host = { listTextNodes: async () => [{ file: filePath, nodeId: 'story', label: 'Story' }] }
  const { ownerOf } = createProjectFiles({ files, host } as never)
  const owner = await ownerOf({ filePath, label: '' }, new AbortController().signal)
  expect(owner).toEqual({ canvasPath: 'Board.json', nodeId: 'story', label: 'Story' })
})
