// i18n-ignore-file: these are words that files have
import type { DocumentBlock } from '#creative-core/markdown/document-blocks'
import { headingOf, type Heading } from './column-headings.ts'
import { isSceneHeading, isScreenplayScene } from './scene-headings.ts'
import { readShotBeginning, type ShotBeginning } from './shot-beginning.ts'
import { findCounts, rangeReader } from './shot-times.ts'
import { simplified } from './simplified.ts'
import { isNameOfAll } from './surroundings.ts'

/** A line of a text, and what may make it the first of a shot. */
export type OutlineLine = ShotBeginning & {
  text: string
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
/** "4.1 A fox", or "1" above it. "3.5 km" is none. */
const CODE = /^(\d{1,3}\.\d{1,3}(?=\s)|\d{1,3}$)\s*/

export function outlineOf(blocks: readonly DocumentBlock[]): OutlineLine[] {
  const written = blocks.flatMap(({ type, text, rows, sign, depth }) =>
    [text, ...rows.map(cells => cells.filter(Boolean).join(' · '))]
      .flatMap(part => part.split('\n'))
      .filter(line => line.trim() && !ONLY_SIGNS.test(line))
      .map((line, index) => ({
        ...{ text: line.trim(), sign: index ? '' : sign, isFirst: !index },
        ...{ isHeading: type === 'heading', depth },
      })),
  )
  const texts = written.map(({ text }) => text)
  const codes = findCounts(texts, CODE, count => count % 1000 === 1)
  const filmRange = rangeReader(texts)
  const lines = written.map((line): OutlineLine => {
    const code = codes.get(line.text) ?? ''
    const beginning = readShotBeginning(line.text.slice(code.length), line.sign || code.trim(), filmRange)
    const label = beginning.isNamed ? undefined : labelOf(beginning.words, line.isHeading)
    const isPlace = !label && (line.isHeading || isSceneHeading(line.text))
    return { ...line, ...beginning, label, isPlace }
  })
  // subtitles have each one's number above its time
  return lines.filter(
    ({ text }, index) => !/^\d{1,4}$/.test(text) || !lines[index + 1]?.time || lines[index + 1]!.words.trim(),
  )
}

function labelOf(text: string, isHeading: boolean) {
  const [all = '', bracketed, name = bracketed ?? (isHeading ? text : '')] = LABEL.exec(text) ?? []
  const [heading, words] = [headingOf(name), all && text.slice(all.length)]
  const isCue = heading === 'start' || heading === 'end' // "End: black" is none
  return heading && (!isCue || /\d/.test(words)) ? { name, heading, words } : undefined
}

/** Which lines begin shots. Above "Shot list:", others may list characters. */
export function shotBeginnings(lines: readonly OutlineLine[]): Test {
  const below = lines.slice(lines.findIndex(({ text }) => isNameOfAll(text)) + 1)
  if (!below.length || below.length === lines.length) return findBeginnings(lines)
  const [shots, isBeginning] = [new Set(below), findBeginnings(below)]
  return line => shots.has(line) && isBeginning(line)
}

/** What most of the text is made of decides. Nothing for a text without any. */
function findBeginnings(lines: readonly OutlineLine[]): Test {
  const count = (isLine: Test) => lines.filter(isLine).length
  const isNumber: Test = ({ sign }) => /[\d①-⑳一-十]/.test(sign)
  // where shots have numbers as well, those of headings count scenes
  const areScenes = count(line => isNumber(line) && !line.label && !line.isHeading) > 0
  const isItem: Test = ({ sign, label, isHeading }) => sign !== '' && !label && !(isHeading && areScenes)
  const isNamed: Test = line => line.isNamed
  // one item may speak of "Shot 1"
  if (count(isNamed) > (count(isItem) < 3 ? 0 : 1)) return isNamed

  // a time alone names the shot below it, and so does a heading with its number or its time
  const isTimed: Test = ({ time }) => time !== ''
  const isTitle: Test = line =>
    line.isHeading ? isItem(line) || isTimed(line) : isTimed(line) && !line.words.trim()
  if (count(isTitle) > 1) return isTitle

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
  if (2 * count(isTimed) > film.length) return isTimed
  if (count(({ scene }) => scene !== '') > 1) return ({ scene }) => scene !== ''
  return count(isParagraph) > 1 ? isParagraph : ({ isHeading }) => !isHeading
}

/** Times such as 0:05 aren't people. */
const SPEECH = /^\s*(?!\d+[s秒]?:)[\p{L}\p{N}]{1,16}:[^:]+$/u
/** Before a colon, these say how a shot is framed or where in the film it is, and nobody speaks. */
const FRAMING =
  /^\s*((wide|medium|mid|close|closeup|tight|full|long|master|establishing|insert|detail|aerial|drone|overhead|pov|cut|shot|ws|ms|cu|ecu|mcu|ls|els|ots)\d*|[大中]?[远全中近][景]|中[远近全]景|大?特写|空镜|航拍|俯拍|仰拍|开场|开头|开端|发展|高潮|结尾|片头|片尾|转场|字幕|opening|intro|hook|beginning|middle|climax|ending|end|outro|title|super)\s*:/i

/** Scenes decide, unless there are shots below them; speech only where there is little else. */
export function isScreenplay(lines: readonly OutlineLine[]) {
  const isScene: Test = ({ text }) => isScreenplayScene(text)
  const others = lines.filter(({ sign, time, label }) => !sign && !time && !label)
  const shots = lines.filter(line => (line.sign || line.time || line.label) && !isScene(line)).length
  const isSpeech = (text: string) => SPEECH.test(text) && !FRAMING.test(text)
  const speech = others.filter(({ text }) => isSpeech(simplified(text))).length
  const isPlay: Test = line => isScene(line) && (line.isHeading ? !shots : 2 * shots <= lines.length)
  return !lines.some(({ isNamed }) => isNamed) && (lines.some(isPlay) || 2 * speech > lines.length)
}
