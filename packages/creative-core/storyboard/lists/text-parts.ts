import { isSentence } from './plain-shots.ts'
import type { Test, TextLine } from './text-lines.ts'

/** A shot with all its lines, or a line outside of shots: where those below it lie, or what is said of all. */
export type TextPart = { role: 'shot' | 'place' | 'note'; lines: TextLine[] }

/** How a text reads if its shots begin with some of its lines: each goes on to the next one, or to a place. */
export function partsOf(lines: readonly TextLine[], isShot: Test): TextPart[] {
  const places = findPlaces(lines, isShot)
  const notes = findNotesBelow(lines, isShot, places)
  const parts: TextPart[] = []
  for (const line of lines) {
    const above = parts.at(-1)
    if (isShot(line)) parts.push({ role: 'shot', lines: [line] })
    else if (places.has(line)) parts.push({ role: 'place', lines: [line] })
    else if (above?.role === 'shot' && !notes.has(line)) above.lines.push(line)
    else parts.push({ role: 'note', lines: [line] })
  }
  return parts
}

/** Headings, and names such as "Ceremony" above the first shot and "Party" above another one. */
function findPlaces(lines: readonly TextLine[], isShot: Test): ReadonlySet<TextLine> {
  const top = lines.findIndex(isShot)
  const others = lines.filter(line => !isShot(line) && !line.label)
  const isHeading: Test = ({ isPlace, name, words, sign, depth }) =>
    isPlace || (name !== '' && !words) || (sign !== '' && depth < lines[top]!.depth)
  const headings = new Set(others.filter(isHeading))

  const isAboveShot = (_: TextLine, at: number) => {
    const next = lines[at + 1]
    return next && isShot(next) && (next.sign || !next.isFirst)
  }
  const mayBeName: Test = line => line.isFirst && !line.depth && !headings.has(line) && !isSentence(line)
  const names = new Set(lines.filter(isAboveShot)).intersection(new Set(others.filter(mayBeName)))
  const areNames = names.size > 1 && names.has(lines[top - 1]!)
  return areNames ? headings.union(names) : headings
}

/** What only the last shot has below it is said of all. */
function findNotesBelow(lines: readonly TextLine[], isShot: Test, places: ReadonlySet<TextLine>) {
  const [first, last] = [lines.findIndex(isShot), lines.findLastIndex(isShot)]
  const inOthers = lines.slice(first, last).filter(line => !isShot(line) && !places.has(line))
  const isList = !inOthers.length && lines.filter(isShot).length > 2
  const haveParagraphs = inOthers.some(isParagraph)
  const isNote: Test = line => (isList && !line.label) || (isParagraph(line) && !haveParagraphs)
  const end = lines[last]!.words ? last : last + 1 // below "Shot 5" stands what is seen
  return new Set(lines.slice(end + 1).filter(isNote))
}

const isParagraph: Test = line => line.isFirst && !line.sign && !line.depth
