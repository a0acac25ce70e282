import { opensList } from './line-conditions.ts'
import type { Test, TextLine } from './text-lines.ts'

/** A shot with all its lines, or a line outside of shots: where those below it lie, or what is said of all. */
export type TextPart = { role: 'shot' | 'place' | 'note'; lines: TextLine[] }

/** How a text reads if its shots begin with some of its lines: each goes on to the next one, or to a place. */
export function partsOf(lines: readonly TextLine[], isShot: Test): TextPart[] {
  const places = findPlaces(lines, isShot)
  const parts: TextPart[] = []
  for (const line of lines) {
    const above = parts.at(-1)
    const role = isShot(line) ? 'shot' : places.has(line) ? 'place' : 'note'
    if (role === 'note' && above?.role === 'shot') above.lines.push(line)
    else parts.push({ role, lines: [line] })
  }
  return withNotesBelow(parts)
}

/** Headings, and names such as "Ceremony" above the first shot and "Party" above another one. */
function findPlaces(lines: readonly TextLine[], isShot: Test): ReadonlySet<TextLine> {
  const top = lines.findIndex(isShot)
  const isOther: Test = line => !isShot(line) && !line.label
  const isHeading: Test = ({ isPlace, sign, depth }) => isPlace || (sign !== '' && depth < lines[top]!.depth)
  const headings = lines.filter(line => isOther(line) && isHeading(line))

  const names = lines.filter((line, at) => {
    const next = lines[at + 1]
    // paragraphs have no names, unless it is "Church:"
    const isAboveShot = next && isShot(next) && (next.sign || !next.isFirst || opensList(line))
    const isApart = (line.isFirst && !line.depth) || opensList(line) // right below an item, it would be a part of that
    return isAboveShot && isOther(line) && !isHeading(line) && isApart
  })
  // where each shot has a line above it, those tell of the shots before
  const areNames =
    names.length > 1 &&
    (names.length < lines.filter(isShot).length || names.every(opensList)) &&
    names[0] === lines[top - 1]
  return new Set(areNames ? [...headings, ...names] : headings)
}

/** Below the last shot, what has no place in the others is said of all: any line, or a paragraph more than they have. */
function withNotesBelow(parts: readonly TextPart[]): TextPart[] {
  const shots = parts.filter(({ role }) => role === 'shot')
  const [{ lines }] = shots.slice(-1) as [TextPart]
  const others = shots.slice(0, -1).map(({ lines }) => lines.slice(1))
  const isList = others.length > 1 && !others.flat().length
  const most = Math.max(0, ...others.map(lines => lines.filter(isParagraph).length))

  const own = lines[0]!.words ? 1 : 2 // below "Shot 5" stands what is seen
  const below = lines.slice(own)
  const paragraph = below.filter(isParagraph)[Math.max(0, most + 1 - own)]
  const start = below.findIndex(line => line === paragraph || (isList && !line.label))
  if (start < 0) return [...parts]
  const notes = below.slice(start).map((line): TextPart => ({ role: 'note', lines: [line] }))
  return parts.flatMap(part =>
    part.lines === lines ? [{ ...part, lines: lines.slice(0, own + start) }, ...notes] : part,
  )
}

const isParagraph: Test = line => line.isFirst && !line.sign && !line.depth

/** What all others tell, such as how long they are, the last shot does as well, also below a detail that only it has. */
export function withLastDetails(parts: readonly TextPart[]): TextPart[] {
  const at = parts.findLastIndex(({ role }) => role === 'shot')
  const [last, ...below] = parts.slice(at)
  const others = parts.slice(0, at).filter(({ role }) => role === 'shot')
  if (!last || !others.length) return [...parts]

  const detailsIn = (lines: readonly TextLine[]) =>
    new Set(lines.flatMap(({ label, beginning }) => (label ? beginning : [])))
  // where they stand in one paragraph, the next one tells of the film
  const usual = others
    .map(({ lines }) => detailsIn(lines.filter(isParagraph)))
    .reduce((all, one) => all.intersection(one))
  const missing = usual.difference(detailsIn(last.lines))
  let own = 0
  for (const [index, { lines }] of below.entries()) {
    if (!lines[0]!.label) break
    if (missing.delete(lines[0]!.beginning)) own = index + 1
  }
  const lines = [last, ...below.slice(0, own)].flatMap(part => part.lines)
  return [...parts.slice(0, at), { role: 'shot', lines }, ...below.slice(own)]
}
