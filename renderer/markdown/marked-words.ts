import { isEastAsian } from './east-asian-marks.ts'

/** Where marked words end, and how many signs stand on each side. */
export type Mark = { type: 'em' | 'strong' | 'del'; end: number; size: number }

/** Equal signs in a row. Those from `start` to `end` don't belong to others yet. */
type Run = {
  sign: string
  length: number
  index: number
  start: number
  end: number
  opens: boolean
  closes: boolean
  isBetween: boolean
}

/** One tilde stands in ranges, as in "0~3 s". */
const RUNS = /(?<=(.?))(?:\*+|_+|(?<!~)~~(?!~))(?=(.?))/gsu
const isBlank = (letter: string) => !letter.trim()
const isSign = (letter: string) => /^[\p{P}\p{S}]/u.test(letter)

/**
 * Which signs of a text belong together, by where their words begin. It is markdown's own way: each run looks back for its
 * beginning, but never twice at what others like it have passed, so that no text takes more time than its length.
 */
export function marksIn(text: string) {
  const found = new Map<number, Mark>()
  const open: Run[] = []
  const passed = new Map<string, number>()
  for (const { 0: signs, 1: before = '', 2: after = '', index } of text.matchAll(RUNS)) {
    const run = runOf(signs, before, after, index)
    const kind = `${run.sign}${run.isBetween}${run.length % 3}`
    while (run.closes && run.start < run.end) {
      const first = passed.get(kind) ?? 0
      const at = open.findLastIndex(other => other.index < first || belongTogether(other, run))
      const opening = open[at]
      if (!opening || opening.index < first) {
        passed.set(kind, index)
        break
      }
      const size = Math.min(2, opening.end - opening.start, run.end - run.start)
      opening.end -= size
      run.start += size
      const type = run.sign === '~' ? 'del' : size > 1 ? 'strong' : 'em'
      found.set(opening.end, { type, end: run.start, size })
      open.length = opening.start < opening.end ? at + 1 : at // what stands between them is text
    }
    if (run.opens && run.start < run.end) open.push(run)
  }
  return found
}

function runOf(signs: string, before: string, after: string, index: number): Run {
  const { length, [0]: sign = '' } = signs
  const [isBehind, isBefore] = [!isBlank(before), !isBlank(after)]
  const isFree = sign !== '_' && isEastAsian(before + after)
  const isBetween = isBehind && isBefore && (isFree || isSign(before) === isSign(after))
  const run = { sign, length, index, start: index, end: index + length, isBetween }
  if (isFree) return { ...run, opens: isBefore, closes: isBehind }
  // stars may also stand between a letter and tildes
  const isLetter = (other: string) => !isSign(other) || (sign === '*' && other === '~')
  const begins = isBefore && (isLetter(after) || !isBehind || isSign(before))
  const ends = isBehind && (isLetter(before) || !isBefore || isSign(after))
  const inWord = sign === '_' && begins && ends // as in snake_case
  return { ...run, opens: begins && (!inWord || isSign(before)), closes: ends && (!inWord || isSign(after)) }
}

const belongTogether = (opening: Run, closing: Run) =>
  opening.sign === closing.sign &&
  ((!opening.isBetween && !closing.isBetween) ||
    (opening.length + closing.length) % 3 > 0 ||
    opening.length % 3 === 0)
