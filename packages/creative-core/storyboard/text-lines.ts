// i18n-ignore-file: these are signs that texts have
import type { DocumentBlock } from '#creative-core/markdown/document-blocks'
import { withBeginnings, type BegunLine } from './line-beginnings.ts'
import { withTimes } from './line-times.ts'

/** A line of a text, and what it tells by itself. */
export type TextLine = BegunLine & { time: string }
export type Test = (line: TextLine) => boolean

/** A line as it is written. */
export type WrittenLine = {
  text: string
  isHeading: boolean
  /** Of a paragraph or an item. */
  isFirst: boolean
  /** Of an item, and in how many lists that stands. */
  sign: string
  depth: number
}

const ONLY_SIGNS = /^[-=_*~—–─━\s]{3,}$/

export function linesOf(blocks: readonly DocumentBlock[]) {
  const inSeconds = frameReader(blocks)
  const written = blocks.flatMap(({ type, text, rows, sign, depth }) =>
    [inSeconds(text), ...rows.map(cells => cells.filter(Boolean).join(' · '))]
      .flatMap(part => part.split('\n'))
      .filter(line => line.trim() && !ONLY_SIGNS.test(line))
      .map((line, at): WrittenLine => {
        const [isHeading, isFirst] = [type === 'heading', !at]
        return { text: line.trim(), isHeading, isFirst, sign: isFirst ? sign : '', depth }
      }),
  )
  return withTimes(withBeginnings(written))
}

/** Animators count frames: at 24 in a second, "96f" are four, and so are "(4+00)". */
function frameReader(blocks: readonly DocumentBlock[]) {
  const [, rate = ''] = blocks.flatMap(({ text }) => /(\d\d) ?(?:fps|コマ|帧|格)/i.exec(text) ?? [])
  const inSeconds = (_: string, seconds = '0', rest = '0', frames = rest) => `${+seconds + +frames / +rate}s`
  return (text: string) => (rate ? text.replace(/\((\d+)\+(\d+)\)|\b(\d+)f\b/gi, inSeconds) : text)
}
