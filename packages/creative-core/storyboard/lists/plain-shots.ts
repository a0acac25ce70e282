// i18n-ignore-file: these are signs that texts have
import { areWhole } from '#creative-core/storyboard/shot-times'
import { areMost, isSentence } from './line-conditions.ts'
import type { Test, TextLine } from './text-lines.ts'
import { withoutRemarks, withoutTitle } from './titles-and-remarks.ts'

/** The first lines of shots that nothing marks: each is a paragraph, or a line of a list. */
export function findPlainShots(lines: readonly TextLine[]): TextLine[] {
  if (areWhole(lines.flatMap(({ time }) => time || []))) return [] // the times leave no room for other shots
  // "INT. BAR" is no part of the paragraph below it
  const isHeading = (line?: TextLine) => line?.isPlace && !line.beginning
  // right below "- Sound: rain", markdown takes the name of the next shot for more of that
  const isAboveLabels = (line: TextLine, next?: TextLine) =>
    line.depth > 0 && !line.isFirst && !line.label && next?.isFirst && next.label
  const isStart = (line: TextLine, at: number) =>
    line.isFirst || isHeading(line) || isHeading(lines[at - 1]) || isAboveLabels(line, lines[at + 1])
  const starts = lines.flatMap((line, at) => (isStart(line, at) || !at ? at : []))
  const all = starts.map((start, at) => lines.slice(start, starts[at + 1]))
  const paragraphs = withoutTitle(all.filter(([first]) => !first!.label && !first!.isTotal)) // "Total: 15s" is none
  const plain = paragraphs.filter(isPlain)

  const long = plain.filter(({ length }) => length > 1)
  const lists = paragraphs.length > 1 ? long.filter(isList) : plain.filter(lines => !isWrapped(lines))
  const areLists = lists.length > 0 && 2 * lists.length >= long.length && !areHeaded(long)
  // two shots may stand beside groups of three
  const isPair = (lines: readonly TextLine[]) =>
    lines.length === 2 && lines.every(({ time, words }) => time && words)
  const items = plain.filter(lines => lists.includes(lines) || isPair(lines)).flatMap(itemsOf)
  const shots = areLists ? items : plain
  return withoutRemarks(shots, lines).map(([first]) => first!)
}

/** Whether nothing marks the beginning of a paragraph, or more than one of its lines, such as "Verse 1" beside "Chorus". */
function isPlain([first, ...others]: readonly TextLine[]) {
  const isMarked: Test = ({ isPlace, beginning }) => isPlace || !/^(name .*|picture .*|)$/.test(beginning)
  const isTimeAlone = first!.time && !first!.name && !first!.words // stands above its shot
  return !isTimeAlone && !isMarked(first!) && !others.some(line => isMarked(line) && !line.label)
}

/** "Opening (5s)", "🎬 Opening" or "[Opening]" stands above what is seen: all first lines are marked so, and no others. */
function areHeaded(paragraphs: readonly (readonly TextLine[])[]) {
  const heads = paragraphs.map(([first]) => first!)
  const others = paragraphs.flatMap(lines => lines.slice(1))
  const marks: Test[] = [
    ({ time }) => time !== '',
    ({ text }) => /^[【[].*[】\]]$/.test(text),
    ({ beginning }) => beginning !== '' && beginning === heads[0]!.beginning,
  ]
  return heads.length > 1 && marks.some(isMarked => heads.every(isMarked) && !others.some(isMarked))
}

/** A time alone tells of the paragraph that it stands in. */
const isList = (lines: readonly TextLine[]) =>
  lines.length > 2 &&
  !areMost(lines, isSentence) &&
  !isWrapped(lines) &&
  !lines.some(({ time, words }) => time && !words)

/** Prose that was broken to fit a page: sentences go on below long lines, and the last one ends. */
function isWrapped(lines: readonly TextLine[]) {
  const text = lines.map(({ text }) => text).join('\n')
  return /^\p{Lu}.{20}/u.test(text) && /[\p{L},]\n\p{Ll}/u.test(text) && isSentence(lines.at(-1)!)
}

/** Each with the labels below it. */
function itemsOf(lines: readonly TextLine[]) {
  // "CEREMONY" stands above "rings" and "kiss", but "IKEA" stands among them
  const hasHeading = isInCapitals(lines[0]!) && !areMost(lines, isInCapitals)
  const items: TextLine[][] = []
  for (const line of lines.slice(isAboveNames(lines) ? 1 : 0))
    if (line.label) items.at(-1)?.push(line)
    else if (!isAside(line) && !(hasHeading && isInCapitals(line))) items.push([line])
  return items.length ? items : lines.filter(({ label }) => !label).map(line => [line])
}

/** "Autumn looks" stands above "Look 1: a trench coat" and "Look 2: a green knit". "She wakes." and "Hall, 6 s" are shots. */
function isAboveNames([title, ...others]: readonly TextLine[]) {
  const isTitle = !title!.beginning && !title!.time && !isSentence(title!)
  return isTitle && others.length > 1 && others.every(({ name, words }) => name && words)
}

/** "Must-haves:", "Day 1", "(not my aunt)" or a link */
const isAside: Test = ({ text, name, words, isTotal }) =>
  isTotal || (name !== '' && !words) || /[:：]$|^[(（][^)）]*[)）]$|^https?:\S+$/.test(text)
const isInCapitals: Test = ({ text }) => text === text.toUpperCase() && text !== text.toLowerCase()
