/*
 * Checks which ending a typed name gets, both for markdown files and for other kinds of entry.
 */
import { expect, test, vi } from 'vitest'
import { withEnding } from './entry-names.ts'

// Only `.yaml` has a viewer here, so `shots.yaml` counts as known whatever its MIME type.
vi.mock('#renderer/documents/viewers/extension-list', () => ({
  matchingFileExtensions: ({ path }: { path: string }) => (path.endsWith('.yaml') ? ['a viewer'] : []),
}))

// The former ending `.md` is known, so a typed one replaces it only if it is known too.
test.each([
  ['notes', 'notes.md'],
  ['Scene 1.2 the pier', 'Scene 1.2 the pier.md'],
  ['Take 2.1', 'Take 2.1.md'],
  ['剧本。md', '剧本.md'],
  ['第一场。雪夜', '第一场。雪夜.md'],
  ['剧本.第一集', '剧本.第一集.md'],
  ['Mr.Fox', 'Mr.Fox.md'],
  ['script.final', 'script.final.md'],
  ['data.json', 'data.json'],
  ['shots.yaml', 'shots.yaml'],
])('a markdown file called %j is %j', (typed, name) => {
  expect(withEnding(typed, { type: 'file', name: 'Document 1.5.md' })).toBe(name)
})

// `Makefile` has no ending to pass on, and the dot in a folder's name counts for nothing.
test.each([
  ['directory', 'Part 1.final', 'Part 2', 'Part 2'],
  ['canvas', 'Board.json', 'Plan', 'Plan.json'],
  ['file', 'film.srt', 'cut', 'cut.srt'],
  ['file', 'film.srt', 'film.vtt', 'film.vtt'],
  ['file', 'Makefile', 'Notes', 'Notes'],
] as const)('%s %j, renamed to %j, is %j', (type, former, typed, name) => {
  expect(withEnding(typed, { type, name: former })).toBe(name)
})
