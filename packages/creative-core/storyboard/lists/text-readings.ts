import { likeness } from './likeness.ts'
import { findMarks, type Marks } from './list-marks.ts'
import { findFilm } from './film-range.ts'
import type { TextLine } from './text-lines.ts'
import { partsOf, withLastDetails, type TextPart } from './text-parts.ts'
import { withUncounted } from './uncounted-shots.ts'

/**
 * No table of signs knows how everybody begins a shot. So each mark that lines have in common is tried as that, and the
 * reading is taken whose shots are most alike; of equally good ones, that of the first mark in the text.
 */
export function readParts(lines: readonly TextLine[]): TextPart[] {
  const [start, end] = findFilm(lines)
  const film = withUncounted(lines.slice(start, end))
  const marks = findMarks(film)
  const readings = beginningsIn(marks).map(marked => partsOf(film, line => marked.has(line)))
  const scores = readings.map(parts => likeness(parts, marks))
  const best = readings[scores.indexOf(Math.max(...scores))] ?? []
  return [...lines.slice(0, start).map(asNote), ...withLastDetails(best), ...lines.slice(end).map(asNote)]
}

const asNote = (line: TextLine): TextPart => ({ role: 'note', lines: [line] })

/** What may begin shots. One alone is always like itself, and so counts only if nothing else is there, or if it is named. */
function beginningsIn(marks: Marks) {
  const shared = [...marks].filter(([mark, { size }]) => size > 1 || mark === 'shot' || mark === 'time alone')
  return (shared.length ? shared : [...marks]).map(([, marked]) => marked)
}
