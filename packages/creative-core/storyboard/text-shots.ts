// i18n-ignore-file: these are words that files have
import type { Heading } from './column-headings.ts'
import type { OwnColumns, ShotRow } from './shot-rows.ts'
import type { OutlineLine, Test } from './shot-outline.ts'
import { isShotTime, saysMoreThanTime, areTimes } from './shot-times.ts'
import { storyboardTextFields } from './storyboard-document.ts'
import { readSurroundings } from './surroundings.ts'

/** A line that belongs to nobody's label, such as "Mood: sad". */
const SAYING = /^[^:：]{1,30}[:：]/

/** The shots of a text without tables: each has all lines from its first one up to the next. */
export function shotsInLines(
  lines: readonly OutlineLine[],
  isBeginning: Test,
  columns: OwnColumns,
): ShotRow[] {
  const rows: ShotRow[] = []
  const around = readSurroundings(columns)
  let shot: ReturnType<typeof openShot> | undefined
  const last = lines.findLastIndex(isBeginning)
  const isApart: Test = line => line.isFirst && !line.sign && !line.depth && !isBeginning(line)
  const haveParagraphs = lines.slice(lines.findIndex(isBeginning), last).some(isApart)
  for (const [index, line] of lines.entries()) {
    if (isBeginning(line)) {
      shot = openShot(line, around.take(), columns)
      rows.push(shot.row)
    } else if (line.isPlace || (index > last && !haveParagraphs && isApart(line) && shot?.isTold()))
      shot = undefined
    if (!shot) around.read(line.text, line.isPlace)
    else if (!isBeginning(line)) shot.add(line)
  }
  rows.at(-1)?.texts.push(...around.takeRest())
  return rows
}

const tellsTime = (heading: Heading) => ['durationSeconds', 'time', 'start', 'end'].includes(heading)

function openShot(first: OutlineLine, texts: ShotRow['texts'], columns: OwnColumns) {
  const row: ShotRow = { texts, time: first.time }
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
  function tell({ heading, name, words }: NonNullable<OutlineLine['label']>, text: string) {
    const isTime = tellsTime(heading) && (isShotTime(words) || areTimes([words], true))
    if (isTime) row.time = heading === 'end' && row.time ? `${row.time} - ${words}` : row.time || words
    if (isTime && !saysMoreThanTime(words)) present = undefined
    else if (isTime || heading === 'notes' || heading === 'sum')
      texts.push((present = [columns.placeOf(name), words]))
    else if (storyboardTextFields.some(field => field === heading)) texts.push((present = [heading, words]))
    else describe(text)
    isOpen = !words
  }
  function add(line: OutlineLine) {
    const isTold = line.time !== '' && !row.time
    if (isTold) row.time = line.time
    const words = isTold ? line.words : line.text
    if (line.label) tell(line.label, words)
    else if (words && present && present !== described && (isOpen || (!line.isFirst && !SAYING.test(words))))
      present[1] += (present[1] && '\n') + words
    else describe(words)
  }
  if (first.scene) texts.push(['scene', first.scene])
  add({ ...first, time: '', text: first.words })
  return { row, add, isTold: () => texts.length > 0 }
}
