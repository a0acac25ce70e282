// i18n-ignore-file: these are words that files have
import type { DocumentBlock } from '#creative-core/markdown/document-blocks'
import { headingOf, type Heading } from './column-headings.ts'
import { isSceneHeading, SCREENPLAY_SCENE } from './scene-headings.ts'
import { cutTime, readShotBeginning, type ShotBeginning } from './shot-beginning.ts'
import { countingSizes, rangeReader } from './shot-times.ts'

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

/** "4.1 A fox". "3.5 km" is none. */
const SHOT_OF_SCENE = /^(\d{1,3}\.\d{1,3})(?=\s+\S)/
/** "0:05 A fox". "7:30 The bus" is none. */
const START = /^\s*[([【]?(\d{1,2}(?::\d\d){1,2})(?:[)\]】]|(?=\s|[:,|–—-]|$))/
const ONLY_SIGNS = /^[-=_*~—–─━\s]{3,}$/
const LABEL = /^\s*(?:【([^】]{1,30})】[:：]?|([^:：]{1,30})[:：])\s*/

export function outlineOf(blocks: readonly DocumentBlock[]): OutlineLine[] {
  const filmRange = rangeReader()
  const written = blocks.flatMap(({ type, text, rows, sign, depth }) =>
    [text, ...rows.map(cells => cells.filter(Boolean).join(' · '))]
      .join('\n')
      .split('\n')
      .filter(line => line.trim() && !ONLY_SIGNS.test(line))
      .map((line, index) => ({
        text: line.trim(),
        sign: index ? '' : sign,
        isHeading: type === 'heading',
        isFirst: !index,
        depth,
      })),
  )
  const codes = countingSizes(
    written.map(({ text }) => text),
    SHOT_OF_SCENE,
    count => count % 1000 === 1,
  )
  const all = written.map((line, index) => {
    const [code, text] = [line.text.slice(0, codes[index]), line.text.slice(codes[index])]
    return { ...line, ...readShotBeginning(text, line.sign || code, filmRange) }
  })
  // subtitles have each one's number above its time
  const isNumberOfNext = ({ text }: (typeof all)[number], index: number) =>
    /^\d{1,4}$/.test(text) && all[index + 1]?.time && !all[index + 1]!.words.trim()
  const lines = all.filter((line, index) => !isNumberOfNext(line, index))
  const starts = countingSizes(
    lines.map(({ time, words }) => (time ? '' : words)),
    START,
    count => !count,
  )
  return lines.map((line, index) => {
    const size = starts[index]!
    const { time, words } = size ? cutTime(line.words, { start: 0, end: size }) : line
    const label = line.isNamed ? undefined : labelOf(words, line.isHeading)
    return {
      ...line,
      time,
      words,
      label,
      isPlace: !label && (line.isHeading || isSceneHeading(line.text)),
    }
  })
}

function labelOf(text: string, isHeading: boolean) {
  const [all = '', bracketed, name = bracketed ?? (isHeading ? text : '')] = LABEL.exec(text) ?? []
  const [heading, words] = [headingOf(name), all && text.slice(all.length)]
  const isCue = heading === 'start' || heading === 'end' // "End: black" is none
  return heading && (!isCue || /\d/.test(words)) ? { name, heading, words } : undefined
}

/** Which lines begin shots: what most of the text is made of decides. Nothing for a text without any. */
export function shotBeginnings(lines: readonly OutlineLine[]): Test {
  const isNumber: Test = ({ sign }) => /[\d①-⑳一-十]/.test(sign)
  // where shots have numbers as well, those of headings count scenes
  const areScenes = lines.some(line => isNumber(line) && !line.label && !line.isHeading)
  const isItem: Test = ({ sign, label, isHeading }) => sign !== '' && !label && !(isHeading && areScenes)
  const items = lines.filter(isItem)
  const named = lines.filter(({ isNamed }) => isNamed)
  // one item may speak of "Shot 1"
  if (named.length > 1 || (named.length && items.length < 3)) return ({ isNamed }) => isNamed

  // a time alone names the shot below it, and so does a heading with its number or its time
  const isTitle: Test = line =>
    line.isHeading ? isItem(line) || line.time !== '' : line.time !== '' && !line.words.trim()
  if (lines.filter(isTitle).length > 1) return isTitle

  const labelled = lines.filter(({ label }) => label)
  if (2 * labelled.length > lines.length) {
    const above = new Set(lines.filter((line, index) => !line.label && lines[index + 1]?.label))
    const [first] = labelled
    return above.size > 1 ? line => above.has(line) : ({ label }) => label?.heading === first!.label!.heading
  }

  const isParagraph: Test = ({ isFirst, depth, sign, isHeading }) => isFirst && !depth && !sign && !isHeading
  const paragraphs = lines.filter(isParagraph)
  const [first] = items.toSorted((one, other) => one.depth - other.depth)
  const isOfList: Test = line =>
    isItem(line) && line.depth === first!.depth && isNumber(line) === isNumber(first!)
  // some notes may stand around a numbered list, but a list of names below a story
  const count = first && isNumber(first) ? 2 * items.filter(isOfList).length : 0
  if (first && Math.max(count, items.length) >= paragraphs.length) return isOfList

  // notes may also stand around lines with their times, in paragraphs of their own
  const timed = lines.filter(({ time }) => time)
  const end = lines.findIndex(({ isFirst }, index) => isFirst && index > lines.lastIndexOf(timed.at(-1)!))
  const film = timed.length > 1 ? lines.slice(lines.indexOf(timed[0]!), end < 0 ? undefined : end) : lines
  if (2 * timed.length > film.length) return ({ time }) => time !== ''
  if (lines.filter(({ scene }) => scene).length > 1) return ({ scene }) => scene !== ''
  return paragraphs.length > 1 ? isParagraph : ({ isHeading }) => !isHeading
}

/** Times such as 0:05 aren't people. */
const SPEECH = /^\s*(?!\d+[s秒]?[:：])[\p{L}\p{N}]{1,16}[:：][^:：]+$/u
/** Before a colon, these say how a shot is framed or where in the film it is, and nobody speaks. */
const FRAMING =
  /^\s*((wide|medium|mid|close|closeup|tight|full|long|master|establishing|insert|detail|aerial|drone|overhead|pov|cut|shot|ws|ms|cu|ecu|mcu|ls|els|ots)\d*|[大中]?[远全中近][景]|中[远近全]景|大?特写|空镜|航拍|俯拍|仰拍|开场|开头|开端|发展|高潮|结尾|片头|片尾|转场|字幕|opening|intro|hook|beginning|middle|climax|ending|end|outro|title|super)\s*[:：]/i

/** Scenes decide, unless there are shots below them; speech only where there is little else. */
export function isScreenplay(lines: readonly OutlineLine[]) {
  if (lines.some(({ isNamed }) => isNamed)) return false
  const isScene: Test = ({ text }) => SCREENPLAY_SCENE.test(text)
  const isShot: Test = line => Boolean(line.sign || line.time || line.label) && !isScene(line)
  const isSpeech: Test = ({ text, sign, time, label }) =>
    !sign && !time && !label && SPEECH.test(text) && !FRAMING.test(text)
  const shots = lines.filter(isShot).length
  const scenes = lines.filter(isScene)
  return (
    scenes.some(({ isHeading }) => (isHeading ? !shots : 2 * shots <= lines.length)) ||
    2 * lines.filter(isSpeech).length > lines.length
  )
}
