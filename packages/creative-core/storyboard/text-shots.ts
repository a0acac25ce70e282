// i18n-ignore-file: these are words that files have
import { saysNothing } from './column-headings.ts'
import type { OwnColumns, ShotRow } from './shot-rows.ts'
import { areTimes, isShotTime, saysMoreThanTime, SECOND } from './shot-times.ts'
import { storyboardTextFields } from './storyboard-document.ts'
import { readSurroundings } from './surroundings.ts'
import type { TextLine } from './text-lines.ts'
import { readParts } from './text-readings.ts'

/** "Slideshow, 6 seconds each" and "每个动作10秒" */
const EACH = new RegExp(`\\d+\\s*${SECOND}(?= (each|per)\\b)|(?<=[每各]\\D{0,9})\\d+\\s*${SECOND}`, 'i')

/** The shots of a text without tables. */
export function shotsInLines(lines: readonly TextLine[], columns: OwnColumns) {
  const parts = readParts(lines)
  const around = readSurroundings(columns)
  const rows: ShotRow[] = []
  for (const { role, lines } of parts)
    if (role === 'shot') rows.push(readShot(lines, around.take(), columns))
    else around.read(lines[0]!.text, role === 'place')
  rows.at(-1)?.texts.push(...around.takeRest())
  const notes = parts.flatMap(({ role, lines }) => (role === 'note' ? lines[0]!.text : []))
  const [time] = EACH.exec(notes.join('\n')) ?? []
  return time && !rows.some(row => row.time) ? rows.map(row => ({ ...row, time })) : rows
}

function readShot(lines: readonly TextLine[], texts: ShotRow['texts'], columns: OwnColumns): ShotRow {
  let time = ''
  let described: [string, string] | undefined
  /** What the lines below belong to. */
  let present: [string, string] | undefined
  /** Behind a label that stands alone, so do paragraphs and items. */
  let isOpen = false

  function describe(words: string) {
    if (!words) return
    if (described) described[1] += ` ${words}`
    else texts.push((described = ['description', words]))
    present = described
  }
  function tell({ heading, name, words }: NonNullable<TextLine['label']>, text: string) {
    if (words && saysNothing(words)) return
    const mayBeTime = /^(durationSeconds|time|start|end)$/.test(heading)
    const isTime = mayBeTime && (isShotTime(words) || areTimes([words], true))
    if (isTime) time = heading === 'end' && time ? `${time} - ${words}` : time || words
    if (isTime && !saysMoreThanTime(words)) present = undefined
    else if (isTime || heading === 'notes' || heading === 'sum')
      texts.push((present = [columns.placeOf(name), words]))
    else if (storyboardTextFields.some(field => field === heading)) texts.push((present = [heading, words]))
    else describe(text)
    isOpen = !words
  }
  if (lines[0]!.scene) texts.push(['scene', lines[0]!.scene])
  for (const [at, line] of lines.entries()) {
    const isTold = line.time !== '' && !time
    if (isTold) time = line.time
    const words = isTold || !at ? line.name + line.words : line.text
    const goesOn = isOpen || (!line.isFirst && !/^[^:：]{1,30}[:：]/.test(words)) // "Mood: sad" doesn't
    if (line.label) tell(line.label, words)
    else if (words && present && present !== described && goesOn) present[1] += (present[1] && '\n') + words
    else describe(words)
  }
  return { texts, time }
}
