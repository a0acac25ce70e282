/*
 * Checks the rows of the tree as short lines of text. Plain paths go through `treeEntries` and
 * `treeRows` as real entries do, so the tests cover sorting, implied folders and sections
 * together.
 */
import { expect, test } from 'vitest'
import { isAppFile } from '#contracts/workspace/project-layout'
import type { WorkspaceFileEntry } from '#renderer/files'
import { entryKey, shownName, treeEntries } from './tree-entries.ts'
import { treeRows, type TreeView } from './tree-rows.ts'

/**
 * `wishes` replaces single fields of a view in which nothing is filtered, expanded or collapsed.
 */
function rows(paths: string[], wishes: Partial<TreeView> = {}) {
  const listed = paths.map(
    path => ({ path, name: path.split('/').at(-1), type: 'file' }) as WorkspaceFileEntry,
  )
  const entries = treeEntries(
    listed.filter(entry => !isAppFile(entry)),
    new Set(paths.filter(path => path.endsWith('board.json'))),
    'en',
  )
  const none = new Set<never>()
  const view = {
    filter: '',
    expanded: none,
    collapsed: none,
    showAll: none,
    nodeLists: new Map(),
    grid: false,
  }
  // An item is indented by its depth and followed by its subtitle or count, as in ` cat.png pics`
  // or `pics 2`. Other rows show their key up to the first bracket, which cuts the entry's key off
  // a note.
  return treeRows(entries, { ...view, ...wishes }).map(row =>
    row.kind === 'item'
      ? [' '.repeat(row.depth) + shownName(row.entry), row.subtitle || row.count].join(' ').trimEnd()
      : row.key.split('[')[0],
  )
}

/**
 * `assets/x/board.json` and `settings/memory.md` must leave no row, neither a second canvas nor a
 * `settings` folder.
 */
const project = [
  'n10.md',
  'n2.md',
  'board.json',
  'assets/x/board.json',
  'assets/x/p.png',
  'pics/cat.png',
  'pics/z/a.md',
  'settings/memory.md',
]

test('files go into sections, and nested ones into their folders', () => {
  // No node list is given for the canvas, so a note follows it. `pics` counts 2, for `z` and
  // `cat.png`; `a.md` belongs to `z`.
  const expanded = new Set([entryKey('directory', 'pics'), entryKey('canvas', 'board.json')])
  expect(rows(project, { expanded })).toEqual([
    ...['section:docs', 'n2.md', 'n10.md', 'section:canvases', 'board', 'note:'],
    ...['section:assets', 'section:assets:image', ' p.png', 'section:folders', 'pics 2', ' z', ' cat.png'],
  ])
})

test('a filter lists its matches flat, also in collapsed sections', () => {
  // Case and spare blanks don't matter, and the two terms may match in different parts of the
  // path.
  expect(rows(project, { filter: ' PICS cat', collapsed: new Set(['assets']) })).toEqual([
    'section:assets',
    'section:assets:image',
    ' cat.png pics',
  ])
})

test('a list shows sixty until more are asked for', () => {
  // The names run from 0 to 60, so the first sixty end with `59.md`.
  const many = Array.from({ length: 61 }, (_, number) => `${number}.md`)
  expect(rows(many).slice(-2)).toEqual(['59.md', 'more:docs'])
  expect(rows(many, { showAll: new Set(['docs']) }).at(-1)).toBe('60.md')
})
