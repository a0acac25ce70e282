// i18n-ignore-file: these are words that files have
import type { DocumentBlock } from '#creative-core/markdown/document-blocks'
import { headingOf, type Heading } from './column-headings.ts'
import { timeReader, usualPlace } from './line-times.ts'
import { isSceneHeading, isScreenplayScene } from './scene-headings.ts'
import { readShotBeginning, type ShotBeginning } from './shot-beginning.ts'
import { areWhole, findCounts, isShotTime, saysMoreThanTime } from './shot-times.ts'
import { simplified } from './simplified.ts'
import { isNameOfAll } from './surroundings.ts'

/** A line of a text, and what may make it the first of a shot. */
export type OutlineLine = ShotBeginning & {
  text: string
  time: string
  isHeading: boolean
  /** Says where the shots below it lie. */
  isPlace: boolean
  /** Of a paragraph or an item. */
  isFirst: boolean
  depth: number
  /** "Sound: rain" says what a column would say under that heading. */
  label?: { name: string; heading: Heading; words: string }
}

export type Test = (line: OutlineLine) => boolean

const ONLY_SIGNS = /^[-=_*~—–─━\s]{3,}$/
const LABEL = /^\s*(?:【([^】]{1,30})】[:：]?|([^:：]{1,30})[:：])\s*/
/** "4.1 A fox", "1 A fox", "1 - 3s A fox", or "1" above it. "3.5 km" is none. */
const CODE = /^(\d{1,3}\.\d{1,3}(?=\s)|\d{1,3}(?=$|\s+[\p{Lu}\p{Lo}]|\s*[:–—-]\s+\d))(?:\s*[:–—-])?\s*/u
/** Of a part of the film, or of the whole: no sentence, and no words of a shot. */
const NAME = /^[^:：]{1,40}(?<![.。!！?？…,，;；])$/

export function outlineOf(blocks: readonly DocumentBlock[]): OutlineLine[] {
  const written = blocks.flatMap(({ type, text, rows, sign, depth }) =>
    [text, ...rows.map(cells => cells.filter(Boolean).join(' · '))]
      .flatMap(part => part.split('\n'))
      .filter((line, at, all) => line.trim() && !ONLY_SIGNS.test(line) && !countsSubtitle(line, all[at + 1]))
      .map((line, index) => ({
        ...{ text: line.trim(), sign: index ? '' : sign, isFirst: !index },
        ...{ isHeading: type === 'heading', depth },
      })),
  )
  const texts = written.map(({ text }) => text)
  const codes = findCounts(texts, CODE, (count, last) => count === last + 1 || count % 1000 === 1)
  const begun = written.map(line => {
    const code = codes.get(line.text) ?? ''
    return { ...line, ...readShotBeginning(line.text.slice(code.length), line.sign || code.trim()) }
  })
  const readTime = timeReader(begun.map(({ words }) => words))
  const kindOf = ({ isNamed, isHeading, sign, words }: (typeof begun)[number]) =>
    isNamed ? 'named' : labelOf(words, isHeading) ? 'label' : sign && 'item'
  const places = new Map(
    Array.from(Map.groupBy(begun, kindOf), ([kind, alike]) => [
      kind,
      kind === 'label' ? undefined : usualPlace(alike.map(({ words }) => words)),
    ]),
  )
  const lines = begun.map((line): OutlineLine => {
    const timed = readTime(line.words, line.isNamed || line.scene !== '', places.get(kindOf(line)))
    const label = line.isNamed ? undefined : labelOf(timed.words, line.isHeading)
    const isPlace = !label && (line.isHeading || isSceneHeading(line.text))
    // markdown takes "3. A fox" right below other words for more of them
    const depth = !line.sign ? line.depth : isNumeral(line) ? 0 : Math.max(1, line.depth)
    return { ...line, ...timed, label, isPlace, depth }
  })
  return withParts(lines)
}

/** Where shots have numbers as well, those of headings count scenes, and so does "一、" above "1.". */
function withParts(lines: readonly OutlineLine[]) {
  const isPart: Test = ({ isHeading, sign, time }) => isHeading || (isNumeral({ sign }) && !time)
  const areCounted = lines.some(line => isNumber(line) && !line.label && !isPart(line))
  return lines.map(line =>
    areCounted && line.sign && !line.label && isPart(line) ? { ...line, isPlace: true, sign: '' } : line,
  )
}

/** Subtitles have each one's number above its time. */
const countsSubtitle = (line: string, next = '') =>
  /^\d{1,4}$/.test(line.trim()) && /\d\D+\d|\D$/.test(next) && isShotTime(next)

function labelOf(text: string, isHeading: boolean) {
  const [total] = text.split(/\d/, 1) // "Total 30 s" has no colon
  const time = text.slice(total!.length)
  if (time && headingOf(total!) === 'sum' && !/[:：]/.test(total!) && !saysMoreThanTime(time))
    return { name: total!.trim(), heading: 'sum' as const, words: time }
  const [all = '', bracketed, name = bracketed ?? (isHeading ? text : '')] = LABEL.exec(text) ?? []
  const [heading, words] = [headingOf(name), all && text.slice(all.length)]
  const isCue = heading === 'start' || heading === 'end' // "End: black" is none
  return heading && (!isCue || /\d/.test(words)) ? { name, heading, words } : undefined
}

/** What the lines of a list are, if the whole of it is looked at. */
export type ListReading = { isBeginning: Test; isPlace: Test }

/** Above "Shot list:", others may list characters. */
export function readList(lines: readonly OutlineLine[]): ListReading {
  const below = lines.slice(lines.findIndex(({ text }) => isNameOfAll(text)) + 1)
  const film = (below.length ? below : lines).filter(({ label }) => label?.heading !== 'sum')
  const isShot = findBeginnings(film)
  const shots = new Set(film.filter(isShot))
  const parts = new Set(findParts(film, line => shots.has(line)))
  return { isBeginning: line => shots.has(line), isPlace: line => line.isPlace || parts.has(line) }
}

/** "Ceremony" may stand above the first shot and "Party" above another one, but not each shot has such a name. */
function findParts(lines: readonly OutlineLine[], isShot: Test) {
  const isFree: Test = line => line.isFirst && !line.depth && !line.isPlace && !line.label && !isShot(line)
  const parts = lines.filter((line, at) => {
    const next = lines[at + 1]
    return isFree(line) && NAME.test(line.text) && next && isShot(next) && (next.sign || !next.isFirst)
  })
  const areParts = parts.length > 1 && parts[0] === lines[lines.findIndex(isShot) - 1]
  return areParts && parts.length < lines.filter(isShot).length ? parts : []
}

const isNumeral = ({ sign }: Pick<OutlineLine, 'sign'>) => /^[一-十]/.test(sign)
const isNumber: Test = ({ sign }) => /[\d①-⑳一-十]/.test(sign)

/** What most of the text is made of decides. Nothing for a text without any. */
function findBeginnings(lines: readonly OutlineLine[]): Test {
  const count = (isLine: Test) => lines.filter(isLine).length
  const isItem: Test = ({ sign, label }) => sign !== '' && !label
  const isNamed: Test = line => line.isNamed
  // one item may speak of "Shot 1"
  if (count(isNamed) > (count(isItem) < 3 ? 0 : 1)) return isNamed

  // a time alone names the shot below it, and so does a heading with its number or its time
  const isTimed: Test = ({ time }) => time !== ''
  const isTitle: Test = line =>
    line.isHeading ? isItem(line) || isTimed(line) : isTimed(line) && !line.words.trim()
  const areAbove = lines.find(isTitle)?.isFirst !== false
  if (areAbove && count(isTitle) > 1) return isTitle

  const labelled = lines.filter(({ label }) => label)
  if (2 * labelled.length > lines.length) {
    const above = new Set(lines.filter((line, index) => !line.label && lines[index + 1]?.label))
    return above.size > 1
      ? line => above.has(line)
      : ({ label }) => label?.heading === labelled[0]!.label!.heading
  }

  const isParagraph: Test = ({ isFirst, depth, sign, isHeading }) => isFirst && !depth && !sign && !isHeading
  const [first] = lines
    .filter(isItem)
    .toSorted((one, other) => one.depth - other.depth || Number(isTimed(other)) - Number(isTimed(one)))
  const isOfList: Test = line =>
    isItem(line) && line.depth === first?.depth && isNumber(line) === isNumber(first)
  // some notes may stand around a numbered list, but a list of names below a story
  const items = first && isNumber(first) ? Math.max(2 * count(isOfList), count(isItem)) : count(isItem)
  if (first && items >= count(isParagraph)) return isOfList

  // notes may also stand around lines with their times, in paragraphs of their own
  const last = lines.findLastIndex(isTimed)
  const end = lines.findIndex(({ isFirst }, index) => isFirst && index > last)
  const film = count(isTimed) > 1 ? lines.slice(lines.findIndex(isTimed), end < 0 ? undefined : end) : lines
  const leaveNoGap = areWhole(lines.filter(isTimed).map(({ time }) => time)) // for shots without a time
  if (leaveNoGap || 2 * count(isTimed) > film.length) {
    // where nearly all lines are shots, so is the logo at the end
    const areAll = !leaveNoGap && 3 * count(isTimed) >= 2 * film.length
    const others = new Set(areAll ? film.filter(({ text, label }) => !label && NAME.test(text)) : [])
    return areAbove ? line => isTimed(line) || others.has(line) : firstAbove(lines, isTimed)
  }
  if (count(({ scene }) => scene !== '') > 1) return ({ scene }) => scene !== ''

  const isAlone = (line: OutlineLine, at: number) => line.isFirst && lines[at + 1]?.isFirst !== false
  const hasTitle = lines.findLastIndex(isAlone) === 0 && lines.length > 2 && NAME.test(lines[0]!.text)
  const below = lines.slice(Number(hasTitle))
  const areParagraphs = below.filter(isParagraph).length > 1 || isWrapped(below)
  const shots = new Set(below.filter(line => (areParagraphs ? isParagraph(line) : !line.isHeading)))
  return line => shots.has(line)
}

/** Where times stand alone below their shots, each begins below the time of another one. */
function firstAbove(lines: readonly OutlineLine[], isTime: Test): Test {
  const top = lines.findIndex(isTime)
  const start = lines.findLastIndex(({ isFirst }, at) => isFirst && at < top)
  const film = lines.slice(start, lines.findLastIndex(isTime))
  const shots = new Set(film.filter((_, at) => !at || isTime(film[at - 1]!)))
  return line => shots.has(line)
}

/** Prose that was broken to fit a page: sentences go on below long lines, and the last one ends. */
const isWrapped = (lines: readonly OutlineLine[]) => {
  const text = lines.map(({ text }) => text).join('\n')
  return /^\p{Lu}.{20}/u.test(text) && /[\p{L},]\n\p{Ll}/u.test(text) && /[.!?…]["”]?$/.test(text)
}

/** Times such as 0:05 aren't people. */
const SPEECH = /^\s*(?!\d+[s秒]?:)[\p{L}\p{N}]{1,16}:[^:]+$/u
/** Before a colon, these say how a shot is framed or where in the film it is, and nobody speaks. */
const FRAMING =
  /^\s*((wide|medium|mid|close|closeup|tight|full|long|master|establishing|insert|detail|aerial|drone|overhead|pov|cut|shot|ws|ms|cu|ecu|mcu|ls|els|ots)\d*|[大中]?[远全中近][景]|中[远近全]景|大?特写|空镜|航拍|俯拍|仰拍|开场|开头|开端|发展|高潮|结尾|片头|片尾|转场|字幕|opening|intro|hook|beginning|middle|climax|ending|end|outro|title|super)\s*:/i

/** Scenes decide, unless there are shots below them; speech only where there is little else. */
export function isScreenplay(lines: readonly OutlineLine[]) {
  const items = lines.filter(isNumber)
  // a shot may begin with "ext. bus stop"
  const isList = 2 * items.filter(({ text }) => isScreenplayScene(text)).length < items.length
  const isScene: Test = line => isScreenplayScene(line.text) && !(isList && isNumber(line))
  const others = lines.filter(({ sign, time, label }) => !sign && !time && !label)
  const shots = lines.filter(line => (line.sign || line.time || line.label) && !isScene(line)).length
  const isSpeech = (text: string) => SPEECH.test(text) && !FRAMING.test(text)
  const speech = others.filter(({ text }) => isSpeech(simplified(text))).length
  const isPlay: Test = line => isScene(line) && (line.isHeading ? !shots : 2 * shots <= lines.length)
  return !lines.some(({ isNamed }) => isNamed) && (lines.some(isPlay) || 2 * speech > lines.length)
}
