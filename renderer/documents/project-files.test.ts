/*
 * Checks how project files are tied to canvas nodes, with stubs that offer only the calls each
 * case needs.
 */
import { expect, test } from 'vitest'
import type { WorkspaceFileEntry } from '#renderer/files'
import { createProjectFiles } from './project-files.ts'

test('a node’s text belongs to its canvas, not to a copy that was sent in the chat', async () => {
  const filePath = 'assets/story/content.md'
  const entries = ['Board.json', 'assets/chat/copy.json', filePath].map(path => ({
    path,
    type: 'file',
    revision: path,
  }))
  // Every file reads as a canvas, so the copy in the chat can be ruled out only by its path.
  const files = { list: async () => ({ entries }), readText: async () => '{"quorvexCanvas":true}' }
  const host = { listTextNodes: async () => [{ file: filePath, nodeId: 'story', label: 'Story' }] }
  const { ownerOf } = createProjectFiles({ files, host } as never)
  const owner = await ownerOf({ filePath, label: '' }, new AbortController().signal)
  expect(owner).toEqual({ canvasPath: 'Board.json', nodeId: 'story', label: 'Story' })
})

test('a film that nobody has named is called after its node, as it is when it is saved', async () => {
  const host = { listFilmTitles: async () => new Map([['cut', 'The Last Ferry: 2']]) }
  const { nameByNodes } = createProjectFiles({ host } as never)
  const file = (path: string, displayName = path.split('/').at(-1)!) =>
    ({ path, displayName, name: displayName, type: 'file', mime: 'video/mp4' }) as WorkspaceFileEntry
  // Only the first film has a titled node: "gone" has no title, the third lies in no node's
  // folder, and the last is a canvas.
  const paths = ['assets/cut/edit-1798.mp4', 'assets/gone/edit-1799.mp4', 'edit-1800.mp4', 'board.json']
  // This one lies in the titled node's folder, but its own display name must win.
  const entries = [...paths.map(path => file(path)), file('assets/cut/edit-1801.mp4', 'Ours.mp4')]
  const named = await nameByNodes(entries, new AbortController().signal, new Set(['board.json']))
  // The colon of the title becomes an underscore, and the suffix is kept.
  expect(named.map(({ name }) => name)).toEqual([
    'The Last Ferry_ 2.mp4',
    'edit-1799.mp4',
    'edit-1800.mp4',
    'board.json',
    'Ours.mp4',
  ])
})
