/*
 * Feeds node data to `canvasFileReferences` and compares the references as "kind path" strings, so
 * both the set and its order are fixed. The cases go through `used`, which wraps the data in a
 * single node. One assertion calls the function directly, because it needs nodes that are
 * malformed themselves.
 */
import { expect, test } from 'vitest'
import { canvasFileReferences } from './canvas-references.ts'

const scope = { owner: 'u', project: 'p', defaultProject: 'p' }
const fileUrl = (path: string, project = '') => `/api/imagine/workspace/files?path=${path}&project=${project}`
const file = (url: string) => ({ url })
/**
 * The id matters when `textPath` is no plain workspace path: links are then resolved from the
 * node's own text file, so `a.png` becomes `assets/n/a.png`.
 */
const used = (data: object, id = 'n') =>
  canvasFileReferences([{ id, data }], scope).map(({ path, kind }) => `${kind} ${path}`)

test('lists every file that a node holds, in one order', () => {
  const run = (name: string) => ({
    source: { file: file(`${name}/source`) },
    result: file(`${name}/result`),
    parts: [{ input: file(`${name}/in`), output: file(`${name}/out`) }, null],
    references: { images: [file(`${name}/image`)], audios: [file(`${name}/audio`)] },
  })
  const data = {
    outputs: {
      video: { dataType: 'VIDEO', value: file('v.mp4') },
      text: { dataType: 'STRING', value: '![x](a.png) [x](../b.md)' },
      number: { dataType: 'NUMBER', value: file('no') },
    },
    segmentRemakeHistory: [run('old')],
    segmentRemakeRun: run('run'),
    segmentRemakeDraft: { source: { file: file('draft') } },
    preparedOutpaint: { version: 1, imagePath: 'o1', maskPath: 'o2', sourcePath: 'o3' },
    panorama: file('pano.jpg'),
    modelPath: 'model.glb',
    textPath: fileUrl('notes/a.md'),
  }
  const runFiles = (name: string) =>
    'source result in out image audio'.split(' ').map(part => `media ${name}/${part}`)
  // The order is that in which the function joins its groups, not that of the keys in `data`:
  // outputs stand first there, yet `v.mp4` comes last. The NUMBER output and the null part add
  // nothing.
  expect(used(data)).toEqual([
    'text notes/a.md',
    'model model.glb',
    'media pano.jpg',
    ...['media o1', 'media o2', 'media o3', 'media draft'],
    ...runFiles('run'),
    ...runFiles('old'),
    'media assets/n/a.png',
    'link assets/b.md',
    'media v.mp4',
  ])
})

test.each([
  [
    {
      textPath: fileUrl('a.md', 'other'),
      modelPath: 7,
      panorama: 'x',
      segmentRemakeRun: { parts: {} },
      outputs: [],
    },
  ],
  [{ preparedOutpaint: { version: 2, imagePath: 'a.png' } }],
])('skips files of other projects and odd data: %j', data => {
  // Here `panorama` is a bare string without a `url`, `parts` is no list, and outpaint paths count
  // only with version 1.
  expect(used(data)).toEqual([])
  // Each of these nodes lacks a record, a usable id or data, and is dropped before its data is
  // read, so none may throw.
  expect(canvasFileReferences([null, {}, { id: '', data }, { id: 'n' }], scope)).toEqual([])
})

// The same `data` object is changed in place, so the result kept for it is found each time and has
// to be rejected: first because the text differs, then because the path in its key does.
test('reads a text again when it has changed', () => {
  const data = { textSnapshot: '[x](a.md)', textPath: 'notes/n.md' }
  // The first entry is the file in `textPath` itself; only the links are of interest.
  const paths = () => used(data).slice(1)
  expect(paths()).toEqual(['link notes/a.md'])
  data.textSnapshot = '[x](b.md)'
  expect(paths()).toEqual(['link notes/b.md'])
  data.textPath = 'other/n.md'
  expect(paths()).toEqual(['link other/b.md'])
})
