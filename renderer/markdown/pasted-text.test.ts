/*
 * Each case hands pasted text to fitPlainText and compares the whole markdown that comes back.
 */
import { expect, test } from 'vitest'
import { fitPlainText } from './pasted-text.ts'

// In the third case "1. one" sets the edge at 4, so "- two" keeps 8 - 4 = 4 blanks; MARA, back at
// 4, ends the list.
test.each([
  ['INT. DEN\r\n\r\n          MARA\r\n     Not tonight.', 'INT. DEN\n\nMARA\nNot tonight.'],
  ['·        First prop\n•\tSecond\n    o', '- First prop\n- Second\n    o'],
  ['    1. one\n        - two\n\n       more\n    MARA\n      Hi', '1. one\n    - two\n\n   more\nMARA\nHi'],
  ['MARA\nNo.\n-----\nJON\n---', 'MARA\nNo.\n\n-----\nJON\n\n---'],
  ['```\n    code\n```\n    words', '```\n    code\n```\nwords'],
  ['INT. DEN\n\t\tMARA\n\tNo.\n\t\tJON\n\tYes.', 'INT. DEN\nMARA\nNo.\nJON\nYes.'],
  ['1.\tA fox\n2.\tSnow', '1.\tA fox\n2.\tSnow'],
  ['\tTime\tSound\r\n1\t\tWind', '\tTime\tSound\n1\t\tWind'],
])('reads %j', (text, markdown) => {
  expect(fitPlainText(text)).toBe(markdown)
})
