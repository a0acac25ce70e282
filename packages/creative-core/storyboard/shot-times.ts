// i18n-ignore-file: these are words that files have
import { LONGEST_SHOT_SECONDS } from './storyboard-document.ts'

const NUMBER = '(?:\\d*[.,])?\\d+'
const SECONDS = '(?:\\s*(?:(?:s|secs?|seconds?)(?![a-z])|秒钟?)|["″])?'
const MINUTES = "(?:\\s*(?:(?:m|mins?|minutes?)(?![a-z])|分钟?)|['′])"
/** Such as "3.5 s", "1:30", "00:00:04:12" and "1 min 30". */
const TIME = `(?:\\d+(?::\\d+){1,3}(?:[.,]\\d+)?|${NUMBER}${MINUTES}(?:\\s*${NUMBER})?|${NUMBER})${SECONDS}`
const TO = '\\s*(?:[-‐‑‒–—―−~〜]+>?|=+>|[→➔➜⟶⇒]|[至到]|to|till|until)\\s*第?'
const TIMES = new RegExp(TIME, 'gi')
const BESIDE_TIMES = /[约第共至到从自]|左右|时长|\b(duration|about|approx|ca|from|to|till|until|total)\b/gi
const FIRST_TIME = new RegExp(TIME, 'i')
const ONLY_TIME = new RegExp(`^\\s*${TIME}\\s*$`, 'i')
const RANGE = new RegExp(`^[\\s([【]*(?:from\\s|[从自])?\\s*第?(${TIME})(${TO})(${TIME})\\s*[)\\]】]?`, 'i')
const CLOCK = /^\d+:\d\d$/
const ABOUT = '(?:约|大约|about\\s|approx\\.?\\s?|ca\\.?\\s)?'
/** With a unit that means nothing else: "5 m" may be metres. */
const LENGTH = `${ABOUT}(?=\\d)(?:${NUMBER}\\s*(?:mins?|minutes?|分钟?)(?![a-z])\\s*)?(?:${NUMBER}\\s*(?:(?:s|secs?|seconds?)(?![a-z])|秒钟?|["″]))?`
const BRACKETED = new RegExp(`^\\s*[([【]\\s*${LENGTH}\\s*[)\\]】]`, 'i')
const BEFORE_MARK = new RegExp(`^\\s*${LENGTH}(?=\\s*(?:$|[:|–—-]))`, 'i')
/** "A fox. Duration: 3s" */
const LABELLED = new RegExp(
  `(?<=\\S)[\\s,;([]{1,3}(?:duration|时长)\\s*:\\s*${LENGTH}\\s*[)\\].。]{0,3}`,
  'i',
)
/** "3s | 4s" and "2, 3s" are no time of a shot. */
const NO_LIST = '(?<!\\d\\s?(?:s|secs?|seconds?|秒)?\\s?)'
/** "Mara, 30s" tells how old she is. */
const NO_AGE = '(?![2-9]0s)'
/**
 * "A fox | 3s | rain", "A fox — 3s", "(wide, 3s)", "Wide, 3s: A fox", "A fox, 3s" and "狐狸，3秒". English prose may well
 * end with "3 seconds".
 */
const BETWEEN_MARKS = new RegExp(
  [
    `${NO_LIST}(?:\\s*[|·•–—]|\\s-\\s)\\s*${LENGTH}(?=\\s*(?:[|·•–—]|\\s-\\s|$))`,
    `(?<!\\d(?=,\\d))\\s*[,;]\\s*${NO_AGE}${LENGTH}(?=\\s*[)\\]】:])`,
    `${NO_LIST}\\s*[,;]\\s*${NO_AGE}${NUMBER}\\s*s(?:ec)?\\.?$`,
    `(?<=\\p{sc=Han}[”」"]?)[,、\\s]\\s*${LENGTH}[。.]?$`,
  ].join('|'),
  'iu',
)
/** "5-6 men", if nothing else tells the time, may go on where the last shot ended. */
const VAGUE_RANGE = /^\s*\d+\s*[-–—~]\s*\d+\s+(?!s|min|秒|分)/i
const IN_BRACKETS = /\s*[([【]([^()[\]【】]{2,30})[)\]】](?=\s*(?:$|[:–—-]))/g

/** After 6:00, what a clock shows by itself is rather an hour, or 9:16. */
const LATEST = 360

/** Input methods for Chinese write the same signs wider. */
const narrow = (text: string) =>
  text.replace(/[！-～]/g, sign => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))

/** "1 min 30" is 1:30. A fourth part counts frames. */
function secondsOf(time: string) {
  const parts = time
    .replaceAll(',', '.')
    .match(/\d*\.?\d+/g)!
    .map(Number)
  if (parts.length === 1 && /[m分'′]/i.test(time)) parts.push(0)
  return parts.slice(0, 3).reduce((sum, part) => 60 * sum + part, 0)
}

function rangeAt(text: string) {
  const [all = '', first = '', to = '', second = ''] = RANGE.exec(text) ?? []
  if (!all) return
  const [, unit = ''] = /^[\d.,]+(\D*)$/.exec(second) ?? [] // in "1-2 min" it is that of both
  const from = secondsOf(/^[\d.,]+$/.test(first) ? first + unit : first)
  return { all, first, to, second, from, end: secondsOf(second) }
}

const length = (from: number, end: number) => (end > from ? Number((end - from).toFixed(6)) : undefined)

/** The lengths in a column of ranges such as "2-5", of lengths, or of the times at which shots begin. */
export function shotLengths(cells: readonly string[]) {
  const texts = cells.map(narrow)
  const starts = texts.map(text => (/^\s*\d+(:\d+)+\s*$/.test(text) ? secondsOf(text) : NaN))
  // no shot lasts 0:00
  if (starts[0] === 0 && starts.every((start, index) => !index || start > starts[index - 1]!))
    return starts.map((start, index) => length(start, starts[index + 1] ?? 0))
  return texts.map(text => {
    const range = rangeAt(text)
    return range ? length(range.from, range.end) : length(0, secondsOf(FIRST_TIME.exec(text)?.[0] ?? '0'))
  })
}

/**
 * Reads texts in their order, each of which may begin with a range that tells how long its shot is: "0:04–0:09 A fox"
 * and "0-3s: Snow" do, "5-6 men" and "9:00 - 17:00 Office" don't. A film's times begin in its first minute or where the
 * last ones ended. What else a clock shows is a time of the day, unless very little of that would pass.
 */
export function rangeReader() {
  let last = 0
  return (text: string) => {
    const range = rangeAt(narrow(text))
    if (!range) return
    const { all, first, to, second, from, end } = range
    const [after] = /^\s*[:：,，、|–—-]*\s*/.exec(text.slice(all.length))!
    const seconds = length(from, end) ?? Infinity
    const goesOn = from === last
    const isShort = seconds < 30 && (from <= LATEST || from % 5 > 0 || end % 5 > 0)
    const isApart = /[)\]】]$/.test(all) || after.trim() !== ''
    const isOfFilm =
      goesOn ||
      (CLOCK.test(first) && CLOCK.test(second)
        ? from < 60 || isShort
        : /[:s秒]|min|分钟/i.test(second) && (isApart || !/[a-z至到]/i.test(to))) // "2 to 3 seconds later"
    if (!isOfFilm || seconds > LONGEST_SHOT_SECONDS) return
    last = end
    return { seconds, size: all.length + after.length }
  }
}

/** Whether there are words beside the times of a text, as in "3 s, then black". */
export const saysMoreThanTime = (text: string) =>
  /[\p{L}\p{N}]/u.test(narrow(text).replace(TIMES, '').replace(BESIDE_TIMES, ''))

/** Whether a text is nothing but the time of a shot, and not of a whole film. */
export const isShotTime = (text: string) =>
  /\d/.test(narrow(text)) && !saysMoreThanTime(text) && (shotLengths([text])[0] ?? 0) <= LONGEST_SHOT_SECONDS

/**
 * Where the first line of a shot tells its time: before its words, in brackets behind a title, between marks, or at the
 * end. What is in the midst of a sentence is none.
 */
export function findTime(line: string, isNamed: boolean, filmRange: ReturnType<typeof rangeReader>) {
  const time = /[\d０-９]/.test(line) ? placeOfTime(line, isNamed, filmRange) : undefined
  return time && isShotTime(line.slice(time.start, time.end)) ? time : undefined
}

function placeOfTime(line: string, isNamed: boolean, filmRange: ReturnType<typeof rangeReader>) {
  const text = narrow(line)
  const sizeBefore = () =>
    filmRange(text)?.size ?? ((BRACKETED.exec(text) ?? (isNamed && BEFORE_MARK.exec(text))) || [''])[0].length
  const isVague = VAGUE_RANGE.test(text)
  const size = isVague ? 0 : sizeBefore()
  if (size) return { start: 0, end: size }
  for (const { 0: all, 1: inside, index } of text.matchAll(IN_BRACKETS)) {
    const time = `(${inside})`
    if ((BRACKETED.exec(time)?.[0].length ?? filmRange(time)?.size) === time.length)
      return { start: index, end: index + all.length }
  }
  const between = LABELLED.exec(text) ?? BETWEEN_MARKS.exec(text)
  if (between) return { start: between.index, end: between.index + between[0].length }
  return isVague ? { start: 0, end: sizeBefore() } : undefined
}

/** How many signs of each text tell when its shot begins, if they do so from 0:00 on. */
export function startSizes(texts: readonly string[]) {
  const clocks = texts.map(text =>
    /^\s*[([【]?(\d{1,2}(?::\d\d){1,2})(?:[)\]】]|(?=\s|[:,|–—-]|$))/.exec(narrow(text)),
  )
  const starts = clocks.flatMap(clock => (clock ? secondsOf(clock[1]!) : []))
  const isFilm =
    starts.length > 1 && starts.every((start, index) => (index ? start > starts[index - 1]! : !start))
  return clocks.map(clock => (isFilm && clock ? clock[0].length : 0))
}

/** Knows the cells of a table, one after another, that hold nothing but a time of the film. */
export function timeCellReader() {
  const read = rangeReader()
  return (cell: string) => {
    const text = narrow(cell).trim()
    const longest = CLOCK.test(text) ? LATEST : LONGEST_SHOT_SECONDS
    const isTime =
      ONLY_TIME.test(text) && !/\d\s*m$/i.test(text) && !/:\d$/.test(text) && secondsOf(text) <= longest // 16:9 is none
    return isTime || read(cell)?.size === cell.length
  }
}
