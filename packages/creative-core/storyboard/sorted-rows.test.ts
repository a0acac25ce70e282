import { expect, test } from 'vitest'
import { sortRows } from './sorted-rows.ts'

/** Each line is a row, with what it is before it. */
test.each([
  [
    'a producer’s sheet',
    `heading: The Fox |  |
     note: Director: Ida Lind | | Date: 3 May
     note: Length | 30 s |
     names: Shot | Visual | Seconds
     heading: SCENE 1 – PIER | |
     shot: 1A | Waves | 4
     heading: Night | |
     shot: 1B | A fox | 3
     note: Note: all of it in the rain | |
     sum: Total time | | 7`,
  ],
  [
    'a sheet without numbers',
    `names: 画面 | 声音 | 时长
     heading: 第二场：阁楼 | |
     shot: 雪落在窗上 | |
     shot: 备注一下 | 风 | 3秒
     sum: 合计 | | 3秒`,
  ],
  [
    'several tables in one sheet',
    `names: Shot | Visual | Sound
     shot: 1 | Music | Sound
     names: Shot | Sound | Visual
     shot: 2 | rain | snow`,
  ],
  ['one column', 'heading: 《狐狸》\nnames: 景别\nshot: 远景\nshot: 特写\nsum: 合计'],
  ['no names', 'shot: Anna | runs\nshot: Wide | 3 s\nshot: Director: Ida | 4 s'],
])('%s', (_, text) => {
  const wanted = text.split('\n').map(line => {
    const [, kind, row = ''] = /^\s*(\w+): (.*)$/.exec(line)!
    return { kind, cells: row.split('|').map(cell => cell.trim()) }
  })
  expect(sortRows(wanted.map(({ cells }) => cells))).toEqual(wanted)
})

test('names may stand in two rows, and be repeated on each page', () => {
  const [upper, lower] = [
    ['镜号', '画面', '', '时长'],
    ['', '景别', '内容', ''],
  ]
  const rows = [upper!, lower!, ['1', '远景', '浪', '3'], upper!, lower!, ['2', '特写', '狐', '4']]
  const sorted = sortRows(rows)
  expect(sorted.map(({ kind }) => kind)).toEqual(['names', 'shot', 'shot'])
  expect(sorted[0]!.cells).toEqual(['镜号', '景别', '内容', '时长'])
})

test('a heading that the document marks may name its columns in other words, unless it is a shot', () => {
  const kinds = (first: string[], hasHeading = true) =>
    sortRows([first, ['Sea', 'It swims', '']], hasHeading).map(({ kind }) => kind)
  expect(kinds(['Where', 'Cast', 'Visual'])).toEqual(['names', 'shot'])
  expect(kinds(['Where', 'Cast', 'Visual'], false)).toEqual(['shot', 'shot'])
  expect(kinds(['Where', 'Cast'])).toEqual(['note', 'shot'])
  expect(kinds(['The Fox', ''])).toEqual(['heading', 'shot'])
  expect([kinds(['1', 'It sleeps']), kinds(['It sleeps', '3 s'])]).toEqual(Array(2).fill(['shot', 'shot']))
})
