// i18n-ignore-file: these are words that files have
import type { OwnColumns, ShotRow } from '#creative-core/storyboard/shot-rows'
import { readSurroundings } from '#creative-core/storyboard/surroundings'
import { SECOND } from '#creative-core/storyboard/time-patterns'
import { readShot } from './shot-reader.ts'
import type { TextLine } from './text-lines.ts'
import { readParts } from './text-readings.ts'

/**
 * The shots of a text without tables, each with what stands around them. Who reads this folder begins here: text-lines
 * tells what each line says by itself, text-readings which lines begin shots, and shot-reader what a shot's lines say.
 */
export function shotsInLines(lines: readonly TextLine[], columns: OwnColumns): ShotRow[] {
  const parts = readParts(lines)
  const around = readSurroundings(columns)
  const rows: ShotRow[] = []
  for (const { role, lines } of parts)
    if (role === 'shot') rows.push(readShot(lines, around.take(), columns))
    else around.read(lines[0]!.text, role === 'place')
  rows.at(-1)?.texts.push(...around.takeRest())

  const notes = parts.filter(({ role }) => role === 'note').map(({ lines }) => lines[0]!.text)
  const [time] = EACH.exec(notes.join('\n')) ?? []
  return time && !rows.some(row => row.time) ? rows.map(row => ({ ...row, time })) : rows
}

/** "Slideshow, 6 seconds each", "every clip 2 sec" and "每个动作10秒" */
const EACH = new RegExp(
  `\\d+\\s*${SECOND}(?= (each|per)\\b)|(?<=([每各]|\\b(each|every) )\\D{0,9})\\d+\\s*${SECOND}`,
  'i',
)
