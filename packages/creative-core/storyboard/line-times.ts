// i18n-ignore-file: these are signs that texts have
import type { BegunLine } from './line-beginnings.ts'
import { rangeReader, timesIn, withoutMarks } from './shot-times.ts'
import { simplified } from './simplified.ts'
import type { TextLine } from './text-lines.ts'

/** A time, and what stands beside it in its line, without brackets that frame it. Words may go on behind it. */
type Mention = { time: string; left: string; right: string; isFramed: boolean; goesOn: boolean }
type Place = (mention: Mention) => boolean

const isLast: Place = ({ right }) => /^[)\]】]?[.。;]?$/.test(right)
const isFirst: Place = ({ left }) => !left
/** "A fox 3s", "3s A fox", "Intro, 3s: A fox" and "Hall 3s A door opens", but "3s on a die" goes on. */
const places: Place[] = [isLast, isFirst, ({ right }) => /^(?!\p{Ll})[:\p{L}]/u.test(right)]

const SPELLED = /[a-zа-я]{5}$/i
/** "Mara, 30s" and "Hold 5 seconds" may as well be said of what is seen. */
const maySay: Place = ({ time }) => SPELLED.test(time) || /^[2-9]0s$/i.test(time)

/** One time may belong to the story. Where most lines have one at the same place, it is their length. */
function usualPlace(lines: readonly string[]): Place {
  const told = lines.map(mentionsIn)
  const film = told.slice(told.findIndex(({ length }) => length)) // below a title
  const count = (isThere: Place) => film.filter(mentions => mentions.some(isThere)).length
  const usual = places.find(place => count(place) > 1 && 2 * count(place) >= lines.length) ?? (() => false)
  const isInEach = count(usual) === film.length
  const mayBeLength: Place = each => usual(each) || (isLast(each) && /\p{L}$/u.test(each.time)) // "Lunge 20 secs"
  return each => (isInEach && usual(each)) || (mayBeLength(each) && !maySay(each))
}

/** Marks tell it in any line: "(3s) A fox", "A fox | 3s | rain", "3s, a fox" and "Wide, 3s: A fox". */
const isApart: Place = mention => {
  const { left, isFramed, goesOn } = mention
  const isClear = isFramed || /[|·•–—/(-]$/.test(left) || (isFirst(mention) && isLast(mention))
  const isMarked = isFramed || (!goesOn && /(^|[^\s\p{L}\p{N}:"“「])$/u.test(left))
  return (isClear && !goesOn) || (isMarked && !maySay(mention))
}

function mentionsIn(line: string) {
  const text = simplified(line)
  return timesIn(text).map(({ 0: time, index }): Mention => {
    let [left, right] = [text.slice(0, index).trimEnd(), text.slice(index + time.length).trimStart()]
    const isFramed = /[([【]$/.test(left) && /^[)\]】]/.test(right)
    if (isFramed) [left, right] = [left.slice(0, -1).trimEnd(), right.slice(1).trimStart()]
    return { time, left, right, isFramed, goesOn: /^[\p{L}\p{N}]/u.test(right) }
  })
}

export type TimeReader = ReturnType<typeof timeReader>
/** Takes the times out of the lines of a list, or of the cells of a table. */
export function timeReader(lines: readonly string[]) {
  const filmRange = rangeReader(lines)
  return (line: string, isNamed: boolean, isUsual: Place = isApart) => {
    const size = filmRange(line)
    if (size) return { time: line.slice(0, size), words: withoutMarks(line.slice(size)) }
    const mentions = mentionsIn(line)
    const isBelowName: Place = mention => isNamed && isFirst(mention) && !mention.goesOn
    const found = mentions.findLast(isUsual) ?? mentions.find(each => isBelowName(each) || isApart(each))
    return found ? { time: found.time, words: wordsBeside(found, line) } : { time: '', words: line }
  }
}

function wordsBeside({ time, left, right, isFramed, goesOn }: Mention, line: string) {
  const isInSentence = !isFramed && (goesOn || /[\p{L}\p{N}]$/u.test(left))
  if (SPELLED.test(time) && isInSentence) return line
  const first = line.slice(0, left.length - Number(!isFramed && /[|·•–—,:;、/-]$/.test(left))).trimEnd()
  // in "Pan left. Duration: 5s. Birds", one full stop is the time's
  const end = /[.。;!?]$/.test(simplified(first)) ? /^[.。;]\s*/ : /^[.。;]$/
  const last = line.slice(line.length - right.replace(end, '').length)
  const joint = /^([:,;。)\]】]|$)/.test(simplified(last)) ? '' : ' '
  return first ? first + joint + last : withoutMarks(last)
}

/** Lines that begin alike tell their times alike. */
export function withTimes(lines: readonly BegunLine[]): TextLine[] {
  const wordsOf = ({ words }: BegunLine) => words
  const readTime = timeReader(lines.map(wordsOf))
  const alike = Map.groupBy(lines, ({ beginning }) => beginning)
  const places = new Map(Array.from(alike, ([key, some]) => [key, usualPlace(some.map(wordsOf))]))
  const timed = lines.map(line => {
    const isNamed = /^(shot|scene|name)/.test(line.beginning)
    const read = line.label ? { time: '' } : readTime(line.words, isNamed, places.get(line.beginning))
    return { ...line, ...read }
  })
  const isLone = (line?: TextLine) => line && line.time && !(line.name + line.words).trim()
  if (timed.find(isLone)?.isFirst !== false) return timed
  // where times stand alone below their shots, each is that of the line above
  return timed.flatMap((line, at) =>
    isLone(line) ? [] : { ...line, time: line.time || (isLone(timed[at + 1]) ? timed[at + 1]!.time : '') },
  )
}
