// i18n-ignore-file: these are signs that texts have
import type { DocumentBlock } from '#creative-core/markdown/document-blocks'
import { withBeginnings, type BegunLine } from './line-beginnings.ts'
import { withTimes } from './line-times.ts'

/** A line of a text, and what it tells by itself. */
export type TextLine = BegunLine & {
  /** Of its shot: how long that is, or when it begins and ends. No word of the line is lost with it. */
  time: string
  /** Says how long all shots last together. */
  isTotal?: true
}
export type Test = (line: TextLine) => boolean

/** A line as it is written. */
export type WrittenLine = {
  text: string
  isHeading: boolean
  /** Of a paragraph or an item. */
  isFirst: boolean
  /** Of an item: its bullet or its number. */
  sign: string
  /** In how many lists it stands. */
  depth: number
}

const ONLY_SIGNS = /^[-=_*~—–─━\s]{3,}$/

/** Each line is known by what it has in common with others, so that all of them are read together. */
export function linesOf(blocks: readonly DocumentBlock[]): TextLine[] {
  const inSeconds = frameReader(blocks)
  const written = blocks.flatMap(block => writtenLines({ ...block, text: inSeconds(block.text) }))
  return withTimes(withBeginnings(written))
}

function writtenLines({ type, text, rows, sign, depth }: DocumentBlock) {
  const cells = rows.map(row => row.filter(Boolean).join(' · '))
  return [text, ...cells]
    .flatMap(part => part.split('\n'))
    .filter(line => line.trim() && !ONLY_SIGNS.test(line))
    .map((line, at): WrittenLine => {
      const isFirst = !at
      return { text: line.trim(), isHeading: type === 'heading', isFirst, sign: isFirst ? sign : '', depth }
    })
}

/** Animators count frames: at 24 in a second, "96f" are four. */
function frameReader(blocks: readonly DocumentBlock[]) {
  const [, rate = ''] = blocks.flatMap(({ text }) => /(\d\d) ?(?:fps|コマ|帧|格)/i.exec(text) ?? [])
  return (text: string) => (rate ? text.replace(/\b(\d+)f\b/gi, (_, frames) => `${frames / +rate}s`) : text)
}
