// i18n-ignore-file: these are words that files have
import type { DocumentBlock } from '#creative-core/markdown/document-blocks'
import { headingOf, type Heading } from './column-headings.ts'
import { cutTime, readShotBeginning, type ShotBeginning } from './shot-beginning.ts'
import { rangeReader, startSizes } from './shot-times.ts'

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

type Test = (line: OutlineLine) => boolean

const ONLY_SIGNS = /^[-=_*~—–─━\s]{3,}$/
const LABEL = /^\s*(?:【([^】]{1,30})】[:：]?|([^:：]{1,30})[:：])\s*/

export function outlineOf(blocks: readonly DocumentBlock[]): OutlineLine[] {
  const filmRange = rangeReader()
  const all = blocks.flatMap(({ type, text, rows, sign, depth }) =>
    [text, ...rows.map(cells => cells.filter(Boolean).join(' · '))]
      .join('\n')
      .split('\n')
      .filter(line => line.trim() && !ONLY_SIGNS.test(line))
      .map((line, index) => ({
        ...readShotBeginning(line, index ? '' : sign, filmRange),
        text: line.trim(),
        isHeading: type === 'heading',
        isFirst: !index,
        depth,
      })),
  )
  // subtitles have each one's number above its time
  const isNumberOfNext = ({ text }: (typeof all)[number], index: number) =>
    /^\d{1,4}$/.test(text) && all[index + 1]?.time && !all[index + 1]!.words.trim()
  const lines = all.filter((line, index) => !isNumberOfNext(line, index))
  const starts = startSizes(lines.map(({ time, words }) => (time ? '' : words)))
  return lines.map((line, index) => {
    const size = starts[index]!
    const { time, words } = size ? cutTime(line.words, { start: 0, end: size }) : line
    const [all = '', bracketed, name = bracketed ?? ''] = LABEL.exec(words) ?? []
    const heading = line.isNamed ? undefined : headingOf(all ? name : line.isHeading ? words : '')
    const label = heading && { name: name || words, heading, words: all ? words.slice(all.length) : '' }
    return {
      ...line,
      time,
      words,
      label,
      isPlace: !label && (line.isHeading || line.scene !== '' || SCENE.test(line.text)),
    }
  })
}

/** Which lines begin shots: what most of the text is made of decides. Nothing for a text without any. */
export function shotBeginnings(lines: readonly OutlineLine[]): Test {
  const isNumber: Test = ({ sign }) => /[\d①-⑳一-十]/.test(sign)
  // where shots have numbers as well, those of headings count scenes
  const areScenes = lines.some(line => isNumber(line) && !line.label && !line.isHeading)
  const isItem: Test = ({ sign, label, isHeading }) => sign !== '' && !label && !(isHeading && areScenes)
  const named = lines.filter(({ isNamed }) => isNamed)
  const depths = new Set(named.flatMap(({ sign, depth }) => (sign ? depth : [])))
  const besideNamed = lines.filter(line => isItem(line) && depths.has(line.depth))
  if (named.length && 2 * named.length >= besideNamed.length) return ({ isNamed }) => isNamed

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

  const paragraphs = new Set(
    lines.filter(({ isFirst, depth, sign, isHeading }) => isFirst && !depth && !sign && !isHeading),
  )
  const items = lines.filter(isItem)
  if (items.length && items.length >= paragraphs.size) {
    const top = Math.min(...items.map(({ depth }) => depth))
    const isNumbered = isNumber(items.find(({ depth }) => depth === top)!)
    return line => isItem(line) && line.depth === top && isNumber(line) === isNumbered
  }

  const timed = lines.filter(({ time }) => time)
  if (2 * timed.length > lines.length) return ({ time }) => time !== ''
  const scenes = lines.filter(({ scene }) => scene)
  if (scenes.length > 1) return ({ scene }) => scene !== ''

  return paragraphs.size > 1 ? line => paragraphs.has(line) : ({ isHeading }) => !isHeading
}

/** A scene's heading, also with its number before it, and as "客厅 日 内" or "3-1 日 内 客厅". */
const SCENE =
  /^[\s#*_]*((\d+[a-z]?|\d+-\d+)[.\s]+)?((INT|EXT|INT\/EXT|I\/E)[. ]|(INTERIOR|EXTERIOR)\.|内景|外景|第\s*[\d一二三四五六七八九十百]{1,5}\s*[集场])|^.{0,30}(^|\s)([日夜晨昏]|黄昏|清晨|傍晚)[\s/]*[内外](\s|$)/i
/** Times such as 0:05 aren't people. */
const SPEECH = /^\s*(?!\d+[s秒]?[:：])[\p{L}\p{N}]{1,16}[:：][^:：]+$/u
/** Before a colon, these say how a shot is framed or where in the film it is, and nobody speaks. */
const FRAMING =
  /^\s*((wide|medium|mid|close|closeup|tight|full|long|master|establishing|insert|detail|aerial|drone|overhead|pov|cut|shot|ws|ms|cu|ecu|mcu|ls|els|ots)\d*|[大中]?[远全中近][景]|中[远近全]景|大?特写|空镜|航拍|俯拍|仰拍|开场|开头|开端|发展|高潮|结尾|片头|片尾|转场|字幕|opening|intro|hook|beginning|middle|climax|ending|end|outro|title|super)\s*[:：]/i

/** Scenes decide, unless there are shots below them; speech only where there is little else. */
export function isScreenplay(lines: readonly OutlineLine[]) {
  if (lines.some(({ isNamed }) => isNamed)) return false
  const isScene: Test = ({ text }) => SCENE.test(text)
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
