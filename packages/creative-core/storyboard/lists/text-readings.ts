import { isNameOfAll } from '#creative-core/storyboard/surroundings'
import { likeness } from './likeness.ts'
import { findMarks } from './list-marks.ts'
import type { TextLine } from './text-lines.ts'
import { partsOf, type TextPart } from './text-parts.ts'

/**
 * No table of signs knows how everybody begins a shot. So each mark that lines have in common is tried as that, and the
 * reading is taken whose shots are most alike; of equally good ones, that of the first mark in the text.
 */
export function readParts(lines: readonly TextLine[]): TextPart[] {
  // above "Shot list:", others may list characters
  const top = (lines.findIndex(({ text }) => isNameOfAll(text)) + 1) % lines.length
  const above = lines.slice(0, top).map((line): TextPart => ({ role: 'note', lines: [line] }))
  const film = lines.slice(top)
  const marks = findMarks(film)
  const readings = Array.from(marks.values(), marked => partsOf(film, line => marked.has(line)))
  const scores = readings.map(parts => likeness(parts, marks))
  const best = readings[scores.indexOf(Math.max(...scores))] ?? []
  return [...above, ...best]
}
