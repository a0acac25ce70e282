/*
 * Checks the gallery's pure rules with plain values: how many columns there are, where cards go,
 * when they may show, and what title a prompt gives. Times are passed in as numbers, so no clock
 * is faked.
 */
import { expect, test } from 'vitest'
import { columnCount, dueCards, layOut } from './masonry.ts'
import { promptTitle } from './titles.ts'

test('cards go to the shortest column, a tall one weighing two at most', () => {
  expect([600, 1000, 1800].map(columnCount)).toEqual([2, 4, 6])
  // The 0.2 counts as 0.5 and so weighs 2. Two squares level the other column, and the tie sends
  // the 5 to the first.
  const ratios = layOut(
    [0.2, 1, 1, 5, 1].map(ratio => ({ ratio })),
    2,
  ).map(column => column.map(card => card.ratio))
  expect(ratios).toEqual([
    [0.2, 5],
    [1, 1, 1],
  ])
})

test.each([
  ['the first covers wait for each other', 1100, 0, []],
  ['but not for long', 1200, 0, [100, 700]],
  ['a cover waits a moment for a slow one before it', 1100, undefined, [100]],
  ['and then passes it', 1200, undefined, [100, 700]],
])('%s', (_, now, startedAt, shown) => {
  // At 1200 the 700 has waited 500 ms, past the limit of 450; at 1100 only 400.
  const cards = [100, undefined, 700].map(readyAt => ({ readyAt }))
  expect(dueCards(cards, now, startedAt).map(({ readyAt }) => readyAt)).toEqual(shown)
})

test.each([
  ['Prompt:\n1. Upload your photo\n- **A fox** in the snow. Then more.', 'A fox in the snow'],
  ['{\n"style": "noir"\n}', ''],
  ['MAIN SUBJECT AND STYLE\n一只红狐狸走过雪地。电影感', '一只红狐狸走过雪地'],
  ['A red fox, at dawn, crossing a frozen lake, wide shot', 'A red fox, at dawn'],
  [`${'word '.repeat(20)}`, `${'word '.repeat(11).trim()}…`],
])('the title of %j', (prompt, title) => expect(promptTitle(prompt)).toBe(title))
