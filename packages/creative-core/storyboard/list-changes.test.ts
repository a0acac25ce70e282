import { expect, test } from 'vitest'
import { seededRandom } from '#tests/support/seeded-random'
import { shotsWithOldPrompts, withImport } from './list-changes.ts'
import { indexMediaSources } from './storyboard-assets.ts'
import { normalizeStoryboard, type StoryboardDocument, type StoryboardShot } from './storyboard-document.ts'
import { readStoryboardText } from './storyboard-import.ts'
import { normalizeStoryboardShot as shot } from './storyboard-shots.ts'

const media = indexMediaSources(
  ['Mia 1', 'Leo', 'Room', 'Rose', 'May', '小红', '红', 'anna.png'].map(label => ({
    nodeId: label,
    handle: 'image',
    type: 'IMAGE',
    label,
  })),
)
const reference = (nodeId: string) => ({
  nodeId,
  handle: 'image',
  role: nodeId === 'Room' ? ('scene' as const) : ('character' as const),
})
const paste = (board: StoryboardDocument, text: string) =>
  normalizeStoryboard({
    ...board,
    ...withImport(board, readStoryboardText(text, board.settings.duration), 'replace', media),
  })
const numbered = (...lines: string[]) => lines.map((line, at) => `${at + 1}. ${line}`).join('\n')
/** Each line of a film, with who is in the shot behind it. */
function film(...lines: string[]) {
  const parts = lines.map(line => line.split(' | '))
  const board = paste(normalizeStoryboard({}), numbered(...parts.map(([words]) => words!)))
  const shots = board.shots.map((one, at) => ({
    ...one,
    id: String(at + 1),
    references: parts[at]![1]?.split(', ').map(reference) ?? [],
  }))
  return { ...board, shots }
}
const isOld = ({ id }: StoryboardShot) => id.length === 1

test('whoever corrects a list finds in each shot who was in it', () => {
  const before = film(
    'Mia wakes up in a dark room | Mia 1, Room',
    'She opens the curtains and looks down at the street | Mia 1, Room',
    'Leo checks his watch | Leo',
    'Mia and Leo meet at the bus | Mia 1, Leo',
    'Mia runs down the stairs | Mia 1',
    'Rain',
    'Rain | Leo',
  )
  const after = paste(
    before,
    numbered(
      'Rain', // the same words come in their order
      'Mia wakes up in a bright room, late', // reworded
      'She opens the curtains', // one shot became two
      'She looks down at the street',
      'Leo runs down the stairs', // somebody else does it now
      'Leo checks his watch', // moved
      'Mia and a dog meet at the bus', // one of two may have gone
      'A dog sleeps', // new
      'Leo pats the dog', // new, with somebody known
      'Rain',
    ),
  )
  expect(
    after.shots.map(each => [isOld(each) ? each.id : 'new', ...each.references.map(({ nodeId }) => nodeId)]),
  ).toEqual([
    ['6'],
    ['1', 'Mia 1', 'Room'],
    ['new', 'Mia 1', 'Room'],
    ['2', 'Mia 1', 'Room'],
    ['5', 'Leo'],
    ['3', 'Leo'],
    ['4', 'Mia 1', 'Leo'],
    ['new'],
    ['new', 'Leo'],
    ['7', 'Leo'],
  ])
})

test.each([
  [
    'May waits at home | May / Mia runs | Mia 1',
    'She may wait at home / Mia runs / It may rain',
    ['May', 'Mia 1', ''],
  ],
  [
    'Rose petals / Rose waits | Rose / Mia runs | Mia 1',
    'Rose waits / Mia sees Rose petals',
    ['Rose', 'Mia 1'],
  ],
  ['A room | Room / Mia runs | Mia 1', 'Mia runs / A hotel room', ['Mia 1', 'Room']],
  [
    '红走来 | 红 / 小红打开门 | 小红',
    '红走来 / 小红打开门 / 红色的车 / 小红跑下楼梯',
    ['红', '小红', '', '小红'],
  ],
  ['Mia走进房间 | Mia 1 / Leo打开门 | Leo', 'Leo走进房间 / Leo打开门 / Leopold笑', ['Leo', 'Leo', '']],
  ['She runs home | anna.png / Rain', 'She runs home at night / A png of Anna', ['anna.png', '']],
  // in the place of somebody, also who was in no shot
  [
    'Leo opens the door, Leo looks | Leo / Leo waits in the car | Leo',
    'Mia opens the door, Mia looks / He waits in the Room',
    ['Mia 1', 'Leo'],
  ],
  // another film
  [
    'Leo runs | Leo / Rain | Leo / A door | Leo / A car | Leo',
    'Leo sings / Snow / Heavy rain / The sea',
    ['', '', '', ''],
  ],
])('only a name brings somebody into a shot: %s → %s', (before, after, cast) => {
  const { shots } = paste(film(...before.split(' / ')), numbered(...after.split(' / ')))
  expect(shots.map(({ references }) => references.map(({ nodeId }) => nodeId).join())).toEqual(cast)
})

test('a list that replaces another takes out what that has said, and nothing that was typed since', () => {
  const column = { id: 'cost', label: 'Cost', type: 'number' as const, options: [] }
  const first = paste(
    normalizeStoryboard({}),
    '| Visual | VO | Image prompt |\n|--|--|--|\n| A fox | Hi | Fog |\n| Snow | Ho | |',
  )
  const typed = { shotSize: 'Wide', imagePrompt: 'Fog, 35mm', durationSeconds: 8, custom: { cost: 3 } }
  const board = {
    ...first,
    columns: [...first.columns, column],
    shots: [
      { ...first.shots[0]!, ...typed },
      { ...first.shots[1]!, imagePrompt: 'Snow' },
    ],
  }
  const second = paste(board, numbered('A red fox', 'Snow at night'))
  expect(second.shots).toMatchObject([
    { id: board.shots[0]!.id, description: 'A red fox', dialogue: '', ...typed },
    // that prompt was the old description
    {
      id: board.shots[1]!.id,
      description: 'Snow at night',
      dialogue: '',
      imagePrompt: '',
      durationSeconds: 5,
    },
  ])
  const third = paste(
    second,
    '| Shot size | Visual | Seconds |\n|--|--|--|\n| | A red fox | 5 |\n| Close | Snow | 2 |',
  )
  expect(third.shots).toMatchObject([
    { ...typed, shotSize: '', durationSeconds: 5 },
    { shotSize: 'Close', durationSeconds: 2 },
  ])
})

test('a shot is named that was rewritten around a prompt for the old words, and no other', () => {
  const cases = [
    ['kept in the table', 'A fox wakes | A fox sleeps', 'Fog, 35mm | Fog, 35mm'],
    ['edited in its node', 'A fox wakes | A fox sleeps', ' | ', true],
    ['the same words', 'A fox wakes | A fox wakes.', 'Fog, 35mm | Fog, 35mm', true],
    ['never described', ' | A fox wakes', 'Fog, 35mm | Fog, 35mm'],
    ['written anew', 'A fox wakes | A fox sleeps', 'Fog | Night'],
    ['without a prompt', 'A fox wakes | A fox sleeps', ' | '],
    ['new', ' | A fox wakes', ' | Fog'],
  ] as const
  const shotsAt = (time: 0 | 1) =>
    cases.map(([id, descriptions, prompts, edited = false]) => ({
      ...shot({ id, description: descriptions.split(' | ')[time], videoPrompt: prompts.split(' | ')[time] }),
      finalVideoPrompt: { edited },
    }))
  const before = normalizeStoryboard({ shots: shotsAt(0).slice(0, -1) })
  const named = shotsWithOldPrompts(before, { shots: shotsAt(1) })
  expect(named.map(({ id }) => id)).toEqual(['kept in the table', 'edited in its node'])
})

test('a list that names who is in its shots holds, and one that doesn’t leaves the tags alone', () => {
  const table = (...rows: string[]) => ['| Visual | Assets |', '|--|--|', ...rows].join('\n')
  const before = paste(
    film('They talk | Mia 1, Leo, Room', 'Mia talks | Mia 1, Leo'),
    table('| They talk | Mia, Leo |', '| Mia talks | Mia, Leo |'),
  )
  const cast = ({ shots }: StoryboardDocument) =>
    shots.map(({ assets, references }) => [assets, ...references.map(({ nodeId }) => nodeId)])
  expect(cast(paste(before, numbered('They talk', 'Mia talks')))).toEqual(cast(before))
  expect(cast(paste(before, table('| They talk | Mia |', '| Mia talks | |')))).toEqual([
    ['Mia', 'Mia 1', 'Room'],
    ['', 'Mia 1', 'Leo'],
  ])
})

test('however a list is moved about and reworded, each shot of it stays what it was', () => {
  const random = seededRandom(3)
  const one = (words: string) => words.split(' ')[random(words.split(' ').length)]!
  const line = () =>
    [
      one('Mia Leo She He'),
      one('opens sees finds drops'),
      one('a the his her'),
      one('red old wet long'),
    ].join(' ') +
    ` ${one('door cup letter lamp boat')} ${one('in by under near')} the ${one('hall park rain car sea')} `
  for (let walk = 0; walk < 200; walk++) {
    const lines = [...new Set(Array.from({ length: 3 + random(9) }, line))].map(
      (text, at) => `${text}word${at}`,
    )
    const first = film(...lines.map((text, at) => `${text} | ${['Mia 1', 'Leo', 'Room'][at % 3]}`))
    const before = { ...first, shots: first.shots.map(each => ({ ...each, imagePrompt: `Fog ${each.id}` })) }
    const list = lines.map((text, at) => ({ text, was: before.shots[at] as StoryboardShot | undefined }))
    for (let count = random(4); count > 0; count--) list.splice(random(list.length), 1)
    for (let count = random(3); count > 0; count--) list.splice(random(9), 0, ...list.splice(random(9), 1))
    for (const each of list)
      if (!random(3)) each.text = each.text.replace(/ (red|old|wet|long) /, ` ${one('new dry tiny')} `)
    const after = paste(before, numbered(...list.map(({ text }) => text)))
    expect(after.shots, lines.join()).toMatchObject(
      list.map(({ text, was }) => ({
        description: text,
        id: was!.id,
        imagePrompt: was!.imagePrompt,
        references: was!.references,
      })),
    )
    expect(paste(after, numbered(...list.map(({ text }) => text))).shots).toEqual(after.shots)
  }
})

test('a table that was corrected elsewhere replaces no shot that it repeats', () => {
  const shots = ['A fox', 'Rain', 'Rain', ''].map((description, at) => shot({ id: `${at}`, description }))
  const earlier = normalizeStoryboard({ shots: shots.with(2, { ...shots[2]!, dialogue: 'Hello' }) })
  const corrected = ['Dawn', 'Rain', 'A fox', 'Rain', '', 'Rain'].map(description => shot({ description }))
  corrected[1]!.dialogue = 'Hello'
  corrected[2]!.sound = 'Wind'
  const change = withImport(earlier, { screenplay: '', shots: corrected, columns: [] }, 'replace', media)
  expect(change.shots!.map(each => (isOld(each) ? each.id : 'new'))).toEqual([
    ...['new', '2', '0'],
    ...['1', 'new', 'new'],
  ])
})
