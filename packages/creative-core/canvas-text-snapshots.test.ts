/*
 * Copies text nodes with `remapCanvasTextSnapshots`, which changes them in place, and then reads
 * their links with `canvasTextSnapshotReferences`, as seen from the copy's own body file. The
 * first test copies twice, so that the second round starts from what the first one wrote. The
 * refusals check the message and also that no node was touched.
 */
import { expect, test } from 'vitest'
import type { JsonRecord } from '#contracts/json'
import { canvasTextSnapshotReferences, remapCanvasTextSnapshots } from './canvas-text-snapshots.ts'

/**
 * Must spell the same layout as `nodeTextFile`, since only such paths are accepted in the map of
 * moved links.
 */
const body = (id: string) => `assets/${id}/content.md`
const textNode = (id: string, data: JsonRecord) => ({ id, type: 'remote-textNode', data })
const output = (value: string) => ({ text: { dataType: 'STRING', value }, other: 1 })
const linked = ({ id, data }: { id: string; data: JsonRecord }) =>
  canvasTextSnapshotReferences(data, body(id)).map(({ path }) => path)

test('links between copied texts lead to the copies, also in copies of copies', () => {
  const first = textNode('a2', {
    textPath: body('a'),
    outputs: output('[b](../b/content.md) [me](content.md) [c](../c/content.md)'),
  })
  const second = textNode('b2', { textSnapshot: 'b', textPath: 'notes/b.md' })
  // The group has no data and would be refused if it were read as a text; its type keeps it out.
  remapCanvasTextSnapshots(
    [first, second, { id: 'x', type: 'canvasGroup' }],
    new Map([
      ['a', 'a2'],
      ['b', 'b2'],
    ]),
  )
  // The link to `c` gets no entry because `c` was not copied and so leads where it did. The text
  // itself stays unchanged; only the map tells where its links go.
  expect(first.data).toEqual({
    textSnapshot: '[b](../b/content.md) [me](content.md) [c](../c/content.md)',
    textSnapshotPath: body('a'),
    textSnapshotPaths: { [body('b')]: body('b2'), [body('a')]: body('a2') },
    outputs: { other: 1 },
  })
  // The source is the body of the original id, not the former `textPath`, and a text without links
  // gets no map.
  expect(second.data).toEqual({ textSnapshot: 'b', textSnapshotPath: body('b') })
  expect(linked(first)).toEqual([body('b2'), body('a2'), body('c')])

  const again = [textNode('a3', structuredClone(first.data)), textNode('b3', structuredClone(second.data))]
  remapCanvasTextSnapshots(
    again,
    new Map([
      ['a2', 'a3'],
      ['b2', 'b3'],
    ]),
  )
  // The text still names `b`: the earlier map leads that to `b2`, and this round's copies lead
  // `b2` on to `b3`.
  expect(linked(again[0]!)).toEqual([body('b3'), body('a3'), body('c')])
})

// In the last case `n1` and `n2` both come from `x` but have bodies of their own, so a link to `x`
// could mean either.
test.each<[string, JsonRecord[], string]>([
  ['a text that was never loaded', [{ textPath: 'a.md' }], '尚未读取正文'],
  ['a text of another kind', [{ textSnapshot: 7 }], '映射无效'],
  ['a source outside the project', [{ textSnapshot: '', textSnapshotPath: '../a.md' }], '映射无效'],
  ['a broken map', [{ textSnapshot: '[x](a.md)', textSnapshotPaths: { 'a.md': 'b.md' } }], '映射无效'],
  [
    'a link to one of two copies',
    [
      { textSnapshot: '[x](../x/content.md)' },
      ...[1, 2].map(() => ({ textSnapshot: '', textSnapshotPath: body('x') })),
    ],
    '来源不明确',
  ],
])('refuses %s and changes nothing', (_case, data, message) => {
  // The valid node stands first, so writing nodes while still checking later ones would show up as
  // a change to it.
  const nodes = [
    textNode('ok2', { textSnapshot: 'fine' }),
    ...data.map((entry, index) => textNode(`n${index}`, entry)),
  ]
  const before = structuredClone(nodes)
  const copies = new Map(nodes.map(({ id }) => [`old-${id}`, id]))
  expect(() => remapCanvasTextSnapshots(nodes, copies)).toThrow(message)
  expect(nodes).toEqual(before)
})
