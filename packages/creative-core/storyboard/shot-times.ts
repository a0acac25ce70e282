// i18n-ignore-file: these are words that files have
import { findCounts } from './growing-counts.ts'
import { simplified } from './simplified.ts'
import { LONGEST_SHOT_SECONDS } from './storyboard-document.ts'
import { MINUTES, TIME, TO, TOLD, UNIT } from './time-patterns.ts'
import { withoutMarks } from './without-marks.ts'

const TIMES = new RegExp(TIME, 'gi')
const ONLY_TIME = new RegExp(`^\\s*${TIME}\\s*$`, 'i')
const RANGE = new RegExp(`^[\\s([【]*(?:from\\s|[从自])?\\s*第?(${TIME})(${TO})(${TIME})\\s*[)\\]】]?`, 'i')
const IN_MINUTES = new RegExp(`\\d${MINUTES}`, 'i')
const HAS_UNIT = new RegExp(UNIT, 'i')
const CLOCK = /^\d+:\d\d$/
const TOLD_TIMES = new RegExp(TOLD, 'giu')
const BESIDE_TIMES =
  /[约第共至到从自]|左右|[くぐ]らい|时长|\b(duration|about|approx|ca|from|to|till|until|total|or so)\b/gi

/** After 6:00, what a clock shows by itself is rather an hour, or 9:16. */
const LATEST = 360

/** "1 min 30" is 1:30. A fourth part counts frames. */
function secondsOf(time: string) {
  const parts = time
    .replaceAll(',', '.')
    .match(/\d*\.?\d+/g)!
    .map(Number)
  if (parts.length === 1 && IN_MINUTES.test(time)) parts.push(0)
  return parts.slice(0, 3).reduce((sum, part) => 60 * sum + part, 0)
}

/** Of a shooting, or of a story. */
export const isHour = (time: string) => CLOCK.test(time) && secondsOf(time) > LATEST

function rangeAt(text: string) {
  const [all = '', first = '', to = '', second = ''] = RANGE.exec(text) ?? []
  if (!all) return
  const [, unit = ''] = /^[\d.,]+(\D*)$/.exec(second) ?? [] // in "1-2 min" it is that of both
  const from = secondsOf(/^[\d.,]+$/.test(first) ? first + unit : first)
  return { all, first, to, second, from, end: secondsOf(second) }
}

/** Whether each begins where the one before ends. */
export function areWhole(times: readonly string[]) {
  const ranges = times.map(time => rangeAt(simplified(time)))
  return (
    ranges.length > 1 && ranges.every((range, at) => range && (!at || range.from === ranges[at - 1]!.end))
  )
}

const length = (from: number, end: number) => (end > from ? Number((end - from).toFixed(6)) : undefined)

/** How long shots are. Only all of their times together tell whether those are ranges, lengths or beginnings. */
export function shotLengths(times: readonly string[]) {
  const texts = times.map(simplified)
  const starts = texts.map(text => (/^\W*\d+(:\d+)+\W*$/.test(text) ? secondsOf(text) : NaN))
  const told = starts.filter((_, index) => texts[index])
  // no shot lasts 0:00
  if (told[0] === 0 && told.every((start, index) => start === 0 || start > told[index - 1]!))
    return starts.map((start, index) => length(start, starts[index + 1] ?? 0))
  const ranges = texts.map(rangeAt)
  const known = ranges.filter(range => range !== undefined).toSorted((one, other) => one.from - other.from)
  // where shots would overlap, "3-5 s" is how long each may last; a clock shows no such thing
  const areEstimates =
    known.every(({ all, from }) => from > 0 && !all.includes(':')) &&
    known.some(({ from }, index) => from < (known[index - 1]?.end ?? 0))
  return texts.map((text, index) => {
    const range = ranges[index]
    if (!range) return length(0, secondsOf(text.match(TIMES)?.[0] ?? '0'))
    return areEstimates ? Math.ceil((range.from + range.end) / 2) : length(range.from, range.end)
  })
}

/** "0:05 A fox" tells when that begins if such times grow from 0:00 on. "7:30 The bus" doesn't. */
const START = /^[([【]?(\d{1,2}(?::\d\d){1,3})(?:[)\]】]|(?=\s|[:,|–—-]|$))/

/** How many signs of each line tell the time of its shot. Those of "5-6 men" and "9:00 - 17:00 Office" don't. */
export function rangeReader(lines: readonly string[] = []) {
  const starts = findCounts(lines, START, (count, last) => (last < 0 ? !count : count > last))
  let last = 0
  return (text: string) => {
    const range = rangeAt(simplified(text))
    if (!range) return starts.get(text)?.length
    const { all, first, to, second, from, end } = range
    const rest = text.slice(all.length)
    const after = rest.slice(0, rest.length - withoutMarks(rest).length)
    // "2 to 3 seconds later"
    const isApart = /[)\]】]$/.test(all) || after.trim() || second.includes(':') || !/[a-z至到]/i.test(to)
    const isOfFilm = from === last || (HAS_UNIT.test(second) && isApart && !isHour(first))
    if (!isOfFilm || end <= from || end - from > LONGEST_SHOT_SECONDS) return
    last = end
    return all.length + after.length
  }
}

/** Whether there are words beside the times of a text, as in "3 s, then black". */
export const saysMoreThanTime = (text: string) =>
  /[\p{L}\p{N}]/u.test(simplified(text).replace(TIMES, '').replace(BESIDE_TIMES, ''))

/** Whether a text is nothing but the time of a shot, and not of a whole film. */
export const isShotTime = (text: string) =>
  /\d/.test(simplified(text)) &&
  !saysMoreThanTime(text) &&
  (shotLengths([text])[0] ?? 0) <= LONGEST_SHOT_SECONDS

/** From its first sign to the last. In German, “ ends it. A sign behind a number tells inches, or seconds. */
const QUOTATION = /„[^"“”]*["“”]|(?<!\d)["“][^"“”]*["”]/g

/** The times in a line that may be those of its shot. */
export function timesIn(text: string) {
  if (!/\d/.test(text)) return []
  const ends = Array.from(text.matchAll(QUOTATION), ({ 0: words, index }) => index + words.length)
  return Array.from(text.matchAll(TOLD_TIMES), withoutNumber).filter(
    ({ 0: time, index }) =>
      HAS_UNIT.test(time) && !isHour(time) && isShotTime(time) && !ends.includes(index + time.length), // “Only 29”
  )
}

/** "Route 66 - 4s" and "Only $5 - 8s" have no range: the first number belongs to the words. */
function withoutNumber({ 0: time, index, input }: RegExpExecArray) {
  const range = rangeAt(time)
  const isPrice = /(?<!\p{Sc})\p{Sc}\s?$/u.test(input.slice(0, index))
  const isApart = range && /^[\d.,]+$/.test(range.first) && (isPrice || range.end < range.from)
  const start = isApart ? time.lastIndexOf(range.second) : 0
  return { 0: time.slice(start), index: index + start }
}

/** Whether cells of a table, each below the other, hold nothing but times of the film, or at least begin with them. */
export function areTimes(cells: readonly string[], mayHaveWords = false) {
  const read = rangeReader()
  return cells.every(cell => {
    const text = simplified(cell).trim()
    const isTime = ONLY_TIME.test(text) && !/\d\s*m$|:\d$/i.test(text) && !isHour(text) // 16:9 is none
    const size = read(cell)
    return (
      (isTime && secondsOf(text) <= LONGEST_SHOT_SECONDS) ||
      (size !== undefined && (mayHaveWords || size === cell.length))
    )
  })
}
