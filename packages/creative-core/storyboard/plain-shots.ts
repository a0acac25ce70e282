// i18n-ignore-file: these are signs that texts have
import { areWhole } from './shot-times.ts'
import type { Test, TextLine } from './text-lines.ts'

export const isSentence: Test = ({ text }) => /[.!?…。！？]["”」]?$/.test(text)

/** The first lines of shots that nothing marks: those of paragraphs, or all lines of a list. */
export function findPlainShots(lines: readonly TextLine[]) {
  if (areWhole(lines.flatMap(({ time }) => time || []))) return [] // the times leave no room for other shots
  const starts = lines.flatMap(({ isFirst }, at) => (isFirst || !at ? at : []))
  const blocks = starts.map((start, at) => lines.slice(start, starts[at + 1]))
  const isMarked: Test = line => line.isPlace || (line.beginning !== '' && !line.name)
  const areMost = (block: TextLine[], isLine: Test) => 2 * block.filter(isLine).length >= block.length
  // "Day 1" may stand above several, and "Verse 1" beside "Chorus"
  const plain = blocks.filter(block => !block.some(isMarked) && !areMost(block, ({ name }) => name !== ''))
  const least = plain.filter(({ length }) => length > 1).length > 1 ? 4 : 3
  const lists = plain.filter(block => {
    const isLong = block.length >= least && !areMost(block, isSentence)
    return (isLong || blocks.length === 1) && !isWrapped(block)
  })
  if (!lists.length) return withoutTitle(plain).map(([first]) => first!)
  return lists.flatMap(block => {
    const top = block.findIndex(({ time }) => time) // what tells none above it is a title
    return block.slice(Math.max(0, top)).filter(line => !isAside(line))
  })
}

/** A title is no sentence, but stands above sentences, or above longer paragraphs. */
function withoutTitle(blocks: TextLine[][]) {
  const [title = [], ...others] = blocks
  const isText = (block: TextLine[]) => block.length > 1 || (others.length > 1 && isSentence(block[0]!))
  const isTitle = title.length === 1 && !isSentence(title[0]!) && others.length > 0 && others.every(isText)
  return isTitle ? others : blocks
}

/** Prose that was broken to fit a page: sentences go on below long lines, and the last one ends. */
function isWrapped(lines: readonly TextLine[]) {
  const text = lines.map(({ text }) => text).join('\n')
  return /^\p{Lu}.{20}/u.test(text) && /[\p{L},]\n\p{Ll}/u.test(text) && isSentence(lines.at(-1)!)
}

/** "CEREMONY", "Must-haves:", "Day 1" or "(not my aunt)" */
const isAside: Test = ({ text, name, words }) =>
  (name !== '' && !words) ||
  /[:：]$|^[(（].*[)）]$/.test(text) ||
  (text === text.toUpperCase() && text !== text.toLowerCase())
