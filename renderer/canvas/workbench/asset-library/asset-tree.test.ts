/*
 * Checks how workspace entries become the asset library's tree and rows: which files are left out,
 * what files and folders are called, and what a search or tags leave over. Entries go through the
 * tree builder, and the tests then read the result through the tree rows, the grid rows or the
 * flat list of files.
 */
import { expect, test } from 'vitest'
import type { WorkspaceFileEntry } from '#renderer/files'
import { assetFilter, gridRows, treeRows } from './asset-rows.ts'
import { buildAssetTree, fileName, filesBelow, ownFolders } from './asset-tree.ts'

/**
 * A dot anywhere in the path makes a file, so folders here need paths without one. What is passed
 * in addition wins over these defaults.
 */
const entry = (path: string, more = {}) =>
  ({
    path,
    name: path,
    mime: '',
    type: path.includes('.') ? 'file' : 'directory',
    ...more,
  }) as WorkspaceFileEntry

const root = buildAssetTree(
  [
    ...['Agent/a.json', 'settings', 'skills/x/a.md', 'canvas.json', 'data.json', 'a.pdf', 'empty'].map(path =>
      entry(path),
    ),
    entry('shots/day/b.png', { tags: ['t'] }),
    entry('assets/hero/c.pdf'),
    entry('assets/gone/d.png', { displayName: 'Fox · 2026-01-02 late.png' }),
    entry('assets/bare'),
    entry('assets/characters.json', { displayName: 'Assets_20261228_005.json' }),
  ],
  { hidden: new Set(['canvas.json']), nodeLabel: id => (id === 'hero' ? 'Hero' : undefined) },
)
/**
 * Each level of depth adds one space, so the expected lists show nesting as well as order.
 */
const lines = (search = '', tags: string[] = []) =>
  treeRows(root, assetFilter(search, tags)).map(
    row => row.kind === 'entry' && ' '.repeat(row.depth) + row.item.name,
  )

test("the tree shows assets only, the user's first, and nodes' folders by name", () => {
  // Neither folder "gone" nor "bare" has a node label: the first is called after its file, up to
  // the " · ", and the empty one gets a general name.
  expect(lines()).toEqual([
    ...['empty', 'data.json', 'shots', ' day', '  b.png'],
    ...['素材', ' 其他画布素材 · 时间未知', ' Hero', '  c.pdf', ' Fox', '  Fox · 2026-01-02 late.png'],
  ])
  expect(ownFolders(root).map(({ path }) => path)).toEqual(['', 'empty', 'shots', 'shots/day'])
})

test('what tools make is called like its node, and what they only work with is in no list', () => {
  const remake = 'assets/hero/segment-remake/run'
  const paths = ['assets/hero/edit-1798360728532.mp4', 'assets/gone/audio.wav', `${remake}/original.mp4`]
  const stage = ['assets/stage/model.json', 'assets/stage/journal/pending', 'assets/stage/journal/1.json']
  const files = [...paths, ...stage, remake, `${remake}/part`, `${remake}/part/input.mp4`].map(path =>
    entry(path, { displayName: path.split('/').at(-1) }),
  )
  const nodeLabel = (id: string) => (id === 'hero' ? 'Sea.film · 剪辑' : undefined)
  const tree = buildAssetTree(files, { hidden: new Set(), nodeLabel })
  // The label gives only its part before " · ", plus the file's ending. Without a label or a time,
  // the kind of file and "时间未知" stand in.
  expect(filesBelow(tree).map(({ name }) => name)).toEqual(['Sea.film.mp4', '音频 · 时间未知.wav'])
  // The five rows are the assets folder, two node folders and a file in each; the remake and stage
  // folders get none.
  expect(treeRows(tree, assetFilter('', []))).toHaveLength(5)
})

test('a file that only has an id is called like its node, or by its kind and time, as people write them', () => {
  const id = '3e5ed973-1b22-4892-8d4b-5e54ba9bbcc9.png'
  // Without an offset this is read as local time, so 03:04 comes out in any time zone.
  const updatedAt = '2026-01-02T03:04:05'
  const files = ['hero', 'gone'].map(node => entry(`assets/${node}/${id}`, { displayName: id, updatedAt }))
  const nodeLabel = (id: string) => (id === 'hero' ? 'Fox 1/2: who?.png' : undefined)
  const tree = buildAssetTree(files, { hidden: new Set(), nodeLabel })
  expect(filesBelow(tree).map(({ name }) => name)).toEqual(['Fox 1/2: who?.png', '图片 · 03:04.png'])
  expect(filesBelow(tree).map(fileName)).toEqual(['Fox 1_2_ who_.png', '图片 · 03.04.png'])
})

test('files that were uploaded under one name are told apart', () => {
  const uploaded = { originalName: 'a.png', displayName: 'a.png' }
  const files = ['a.png', 'a (2).png'].map(path => entry(path, uploaded))
  const renamed = entry('a (3).png', { originalName: 'a.png', displayName: 'Fox.png' })
  const tree = buildAssetTree([...files, renamed], { hidden: new Set(), nodeLabel: () => undefined })
  // The second upload falls back to its name in the workspace, while a display name of its own,
  // like Fox.png, is kept.
  expect(tree.children.map(({ name }) => name)).toEqual(['a.png', 'a (2).png', 'Fox.png'])
})

test('what passes a filter keeps the folders above it', () => {
  // One of the tags is enough: nothing here has "u".
  expect(lines('', ['t', 'u'])).toEqual(['shots', ' day', '  b.png'])
  expect(lines(' HERO/C ')).toEqual(['素材', ' Hero', '  c.pdf'])
  const groups = gridRows(root, assetFilter('PNG', []), 3, new Map()).map(({ key }) => key)
  // Unlike the tree, the grid leaves the assets folder where it stands. With no order given, files
  // keep the tree's, and each group's single PNG fills one line.
  expect(groups).toEqual(['assets', 'assets:0', 'shots', 'shots:0'])
})
