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

const names = (rows: string[][], hasHeading = false) =>
  sortRows(rows, hasHeading).flatMap(({ kind, cells }) => (kind === 'names' ? [cells] : []))

test('names may stand in two rows, and be repeated on each page', () => {
  const [upper, lower] = [
    ['镜号', '画面', '', '时长'],
    ['', '景别', '内容', ''],
  ]
  const rows = [upper!, lower!, ['1', '远景', '浪', '3'], upper!, lower!, ['2', '特写', '狐', '4']]
  expect(names(rows)).toEqual([['镜号', '景别', '内容', '时长']])
})

test('a heading that the document marks names the columns in any words, unless it is a shot or a title', () => {
  const shot = ['Sea', 'It swims']
  const firsts = [
    ['Where', 'What'],
    ['The Fox', ''],
    ['1', 'It sleeps'],
    ['It sleeps', '3 s'],
  ]
  expect(firsts.map(first => names([first, shot], true).length)).toEqual([1, 0, 0, 0])
  expect(names([['Where', 'What'], shot])).toEqual([])
})
