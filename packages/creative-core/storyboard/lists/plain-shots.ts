// i18n-ignore-file: these are signs that texts have
import { areWhole } from '#creative-core/storyboard/shot-times'
import type { Test, TextLine } from './text-lines.ts'

export const isSentence: Test = ({ text }) => /[.!?…。！？]["”」]?$/.test(text)

/** The first lines of shots that nothing marks: those of paragraphs, or all lines of a list. */
export function findPlainShots(lines: readonly TextLine[]): TextLine[] {
  if (areWhole(lines.flatMap(({ time }) => time || []))) return [] // the times leave no room for other shots
  const starts = lines.flatMap(({ isFirst }, at) => (isFirst || !at ? at : []))
  const paragraphs = starts.map((start, at) => lines.slice(start, starts[at + 1]))
  const plain = paragraphs.filter(isPlain)

  const mostly = plain.filter(({ length }) => length > 1).length > 1 ? 4 : 3 // lines make a list
  const lists = plain.filter(paragraph => {
    const isLong = paragraph.length >= mostly && !areMost(paragraph, isSentence)
    return (isLong || paragraphs.length === 1) && !isWrapped(paragraph)
  })
  return lists.length ? lists.flatMap(shotsOfList) : withoutTitle(plain).map(([first]) => first!)
}

const areMost = (lines: readonly TextLine[], isLine: Test) => 2 * lines.filter(isLine).length >= lines.length

/** "Day 1" may stand above several shots, and "Verse 1" beside "Chorus". */
function isPlain(paragraph: readonly TextLine[]) {
  const isMarked: Test = line => line.isPlace || (line.beginning !== '' && !line.name)
  return !paragraph.some(isMarked) && !areMost(paragraph, ({ name }) => name !== '')
}

function shotsOfList(lines: readonly TextLine[]) {
  const top = lines.findIndex(({ time }) => time) // what tells none above it is a title
  return lines.slice(Math.max(0, top)).filter(line => !isAside(line))
}

/** "CEREMONY", "Must-haves:", "Day 1" or "(not my aunt)" */
const isAside: Test = ({ text, name, words }) =>
  (name !== '' && !words) ||
  /[:：]$|^[(（].*[)）]$/.test(text) ||
  (text === text.toUpperCase() && text !== text.toLowerCase())

/** A title is no sentence, but stands above sentences, or above longer paragraphs. */
function withoutTitle(paragraphs: TextLine[][]) {
  const [title = [], ...others] = paragraphs
  const isText = (lines: TextLine[]) => lines.length > 1 || (others.length > 1 && isSentence(lines[0]!))
  const isTitle = title.length === 1 && !isSentence(title[0]!) && others.length > 0 && others.every(isText)
  return isTitle ? others : paragraphs
}

/** Prose that was broken to fit a page: sentences go on below long lines, and the last one ends. */
function isWrapped(lines: readonly TextLine[]) {
  const text = lines.map(({ text }) => text).join('\n')
  return /^\p{Lu}.{20}/u.test(text) && /[\p{L},]\n\p{Ll}/u.test(text) && isSentence(lines.at(-1)!)
}
