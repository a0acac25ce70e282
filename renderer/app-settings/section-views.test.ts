/*
 * Checks that the readers turn missing, outdated or damaged sections into usable settings instead
 * of failing.
 */
import { expect, test } from 'vitest'
import { readGeneral, readNodeTypes, readUi } from './section-views.ts'

// Numbers out of range are clamped, 200 to 125 and -4 to 0, whereas the string '110' isn't
// converted and gives the default 100.
test.each([
  ['nothing', undefined, { language: 'system', theme: 'system', fontScale: 100, radius: 16 }],
  [
    'too much',
    { fontScale: 200, radius: -4, language: 'zh_tw' },
    { fontScale: 125, radius: 0, language: 'zh-TW' },
  ],
  ['the corners of an older look', { radius: 8 }, { radius: 16 }],
  ['small corners by choice', { radius: 8, visualVersion: 2 }, { radius: 8 }],
  [
    'damage',
    { fontScale: '110', language: 7, theme: 3 },
    { fontScale: 100, language: 'system', theme: 'system' },
  ],
])('interface settings hold against %s', (_name, ui, expected) =>
  expect(readUi({ ui })).toMatchObject(expected),
)

test('other sections do as well', () => {
  // An array in place of a section reads as an empty one.
  expect(readGeneral({ general: [1] })).toMatchObject({
    canvasPerformance: 'auto',
    canvasEdgeColor: '#4c9dff',
  })
  // One bad entry is dropped without losing the rest of the list.
  expect(readNodeTypes({ nodes: { disabledNodeTypes: ['remote-textNode', 4] } }).disabledNodeTypes).toEqual([
    'remote-textNode',
  ])
})
