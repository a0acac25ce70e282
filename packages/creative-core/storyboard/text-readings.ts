// i18n-ignore-file: these are signs that texts have
import { findPlainShots, isSentence } from './plain-shots.ts'
import { isNameOfAll } from './surroundings.ts'
import type { Test, TextLine } from './text-lines.ts'

/** A shot with all its lines, or a line outside of shots: where those below it lie, or what is said of all. */
export type TextPart = { role: 'shot' | 'place' | 'note'; lines: TextLine[] }

/** What lines have in common, and which have it. Each may be how shots begin. */
type Marks = ReadonlyMap<string, ReadonlySet<TextLine>>

/** Takes the reading whose shots are most alike. Above "Shot list:", others may list characters. */
export function readParts(lines: readonly TextLine[]): TextPart[] {
  const top = (lines.findIndex(({ text }) => isNameOfAll(text)) + 1) % lines.length
  const film = lines.slice(top)
  const marks = findMarks(film)
  const readings = Array.from(marks.values(), marked => readingOf(film, line => marked.has(line)))
  const scores = readings.map(parts => likeness(parts, marks))
  const above = lines.slice(0, top).map((line): TextPart => ({ role: 'note', lines: [line] }))
  return above.concat(readings[scores.indexOf(Math.max(...scores))] ?? [])
}

function findMarks(lines: readonly TextLine[]): Marks {
  const marks = new Map<string, Set<TextLine>>()
  const add = (mark: string, line: TextLine) => marks.set(mark, (marks.get(mark) ?? new Set()).add(line))
  for (const line of lines) {
    if (line.beginning) add(line.beginning, line)
    const isRange = /\d\D*[-–—~〜～→至到]\D*\d/.test(line.time)
    if (line.time) add(!line.words ? 'time alone' : isRange ? 'range' : 'time', line)
  }
  for (const line of findPlainShots(lines)) add('plain', line)
  // a long text may have thousands, each of which would be tried
  return new Map([...marks].filter(([, { size }]) => marks.size < 50 || 40 * size > lines.length))
}

/** Shots begin with some lines, and end above places. What only the last one has below it is said of all. */
function readingOf(lines: readonly TextLine[], isShot: Test) {
  const places = findPlaces(lines, isShot)
  const [first, last] = [lines.findIndex(isShot), lines.findLastIndex(isShot)]
  const below = lines.slice(first, last).filter(line => !isShot(line) && !places.has(line))
  const isList = !below.length && lines.filter(isShot).length > 2
  const isApart: Test = line => line.isFirst && !line.sign && !line.depth
  const isNote: Test = line => (isList && !line.label) || (isApart(line) && !below.some(isApart))
  const end = last + Number(!lines[last]!.words)
  const parts: TextPart[] = []
  for (const [at, line] of lines.entries()) {
    const present = parts.at(-1)
    const role = isShot(line) ? 'shot' : places.has(line) ? 'place' : 'note'
    if (role === 'note' && present?.role === 'shot' && !(at > end && isNote(line))) present.lines.push(line)
    else parts.push({ role, lines: [line] })
  }
  return parts
}

/** Headings, and names such as "Ceremony" above the first shot and "Party" above another one. */
function findPlaces(lines: readonly TextLine[], isShot: Test) {
  const top = lines.findIndex(isShot)
  const isOther: Test = line => !isShot(line) && !line.label
  const isPlace: Test = ({ isPlace, name, words, sign, depth }) =>
    isPlace || (name !== '' && !words) || (sign !== '' && depth < lines[top]!.depth)
  const names = lines.filter((line, at) => {
    const next = lines[at + 1]
    const isAbove = next && isShot(next) && (next.sign || !next.isFirst)
    return isAbove && line.isFirst && !line.depth && isOther(line) && !isPlace(line) && !isSentence(line)
  })
  const areNames = names.length > 1 && names[0] === lines[top - 1]
  return new Set([...lines.filter(line => isOther(line) && isPlace(line)), ...(areNames ? names : [])])
}

/** A shot's own name, or when it begins and ends, tells more than what may as well stand within one. */
const weights: Record<string, number> = { shot: 4, range: 3, label: 1, detail: 1 }

/** How much alike the shots of a reading are: in how many of them each mark stands just once, and names first. */
function likeness(parts: readonly TextPart[], marks: Marks) {
  const shots = parts.filter(({ role }) => role === 'shot')
  const tops = shots.map(({ lines }) => lines[0])
  let [alike, all] = [0, 0]
  for (const [mark, marked] of marks) {
    const inEach = shots.map(({ lines }) => lines.filter(line => marked.has(line)))
    const misfits = parts.filter((part, at) => marked.has(part.lines[0]!) && !fits(mark, parts, at)).length
    const [, second, third] = mark === 'plain' ? inEach[0]! : []
    const usual = second && !second.isFirst && !third ? 2 : 1 // each may have a second line
    const isName = /^(shot|number|name)/.test(mark)
    const once = inEach.filter((some, at) => some.length === usual && (!isName || some[0] === tops[at]))
    const weight = (weights[mark.split(' ')[0]!] ?? 2) * (inEach.flat().length + misfits)
    alike += (weight * once.length) / (shots.length + misfits)
    all += weight
  }
  return alike / all
}

/** Outside of shots, a mark fits the title, which may tell how long the film is, and what names those below it. */
function fits(mark: string, parts: readonly TextPart[], at: number) {
  const { role, lines } = parts[at]!
  const isTitle = !at && !lines[0]!.beginning && mark.startsWith('time')
  const isName = role === 'place' && parts[at + 1]?.role !== 'place' && /scene|part|plain/.test(mark)
  return role === 'shot' || isTitle || isName
}
