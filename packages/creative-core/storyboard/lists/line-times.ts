// i18n-ignore-file: these are signs that texts have
import { shotLengths } from '#creative-core/storyboard/shot-times'
import { simplified } from '#creative-core/storyboard/simplified'
import {
  isAtEnd,
  isAtStart,
  maySay,
  mentionsIn,
  timeReader,
  type Place,
} from '#creative-core/storyboard/time-mentions'
import { SECOND, TO } from '#creative-core/storyboard/time-patterns'
import type { BegunLine } from './line-beginnings.ts'
import type { Test, TextLine } from './text-lines.ts'

/** Lines that begin alike tell their times alike. */
export function withTimes(lines: readonly BegunLine[]): TextLine[] {
  const readTime = timeReader(lines.map(({ words }) => words))
  const alike = Map.groupBy(lines, ({ beginning }) => beginning)
  const places = new Map(
    Array.from(alike, ([beginning, some]) => [beginning, usualPlace(some.map(({ words }) => words))]),
  )
  const timed = lines.map((line): TextLine => {
    if (line.label) return { ...line, time: '' }
    const isNamed = /^(shot|scene|name)/.test(line.beginning)
    return { ...line, ...readTime(line.words, isNamed, places.get(line.beginning)) }
  })
  const total = findTotal(timed)
  return withTimesBelow(
    timed.map((line, at) => (line === total ? { ...lines[at]!, time: '', isTotal: true } : line)),
  )
}

/** "Bakery reel, 15s" stands apart from the shots below, and "15s in all" at the end, if these last as long together. */
function findTotal(lines: readonly TextLine[]) {
  const timed = lines.filter(({ time }) => time)
  if (timed.some(({ time }) => tellsWhen(time))) return
  const isSum = (line: TextLine | undefined, least: number): line is TextLine => {
    const others = timed.filter(other => other !== line)
    const sum = shotLengths(others.map(({ time }) => time)).reduce((sum = 0, seconds = 0) => sum + seconds, 0)
    const told = new RegExp(`(?<![\\d.,:])${sum}\\s*${SECOND}`, 'i')
    return line?.beginning === '' && others.length >= least && told.test(simplified(line.text))
  }
  const [first] = timed
  const last = lines.findLast(({ text }) => /\d/.test(text))
  const isApart = first && lines[lines.indexOf(first) + 1]?.isFirst
  if (isApart && isSum(first, 3)) return first
  return isSum(last, 4) ? last : undefined // the fourth shot may be as long as three
}

const WHEN = new RegExp(`\\d\\D*${TO}\\D*\\d|^\\W*\\d+(:\\d\\d)+\\W*$`, 'i')
/** "0-3s" and "0:05", when a shot may begin */
export const tellsWhen = (time: string) => WHEN.test(simplified(time))

/** "A fox 3s", "3s A fox", "Intro, 3s: A fox" and "Hall 3s A door opens", but "3s on a die" goes on. */
const places: Place[] = [isAtEnd, isAtStart, ({ right }) => /^(?!\p{Ll})[:\p{L}]/u.test(right)]

/** One time may belong to the story. Where most lines have one at the same place, it is their length. */
function usualPlace(lines: readonly string[]): Place {
  const told = lines.map(mentionsIn)
  const film = told.slice(told.findIndex(({ length }) => length)) // below a title
  const count = (isThere: Place) => film.filter(mentions => mentions.some(isThere)).length
  const usual = places.find(place => count(place) > 1 && 2 * count(place) >= lines.length) ?? (() => false)
  const isInEach = count(usual) === film.length
  return mention => {
    if (usual(mention) && isInEach) return true
    const isClear = isAtEnd(mention) && /\p{L}$|:\d+\D+\d+:/u.test(mention.time) // "Lunge 20 secs", "Lunge 0:00-0:20"
    return (usual(mention) || isClear) && !maySay(mention)
  }
}

/** Where times stand alone below their shots, each is that of the line above. */
function withTimesBelow(lines: readonly TextLine[]) {
  const isLone: Test = line => line.time !== '' && !line.beginning && !line.words.trim()
  const [first, last] = [lines.findIndex(isLone), lines.findLastIndex(isLone)]
  // above its shot, the first would begin a paragraph, or the last would have words below it
  const areBelow = first >= 0 && !lines[first]!.isFirst && lines[last + 1]?.isFirst !== false
  if (!areBelow) return [...lines]
  return lines.flatMap((line, at) => {
    const next = lines[at + 1]
    if (isLone(line)) return []
    return { ...line, time: line.time || (next && isLone(next) ? next.time : '') }
  })
}
