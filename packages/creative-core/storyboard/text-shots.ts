// i18n-ignore-file: these are words that files have
import { saysNothing } from './column-headings.ts'
import type { OwnColumns, ShotRow } from './shot-rows.ts'
import type { ListReading, OutlineLine, Test } from './shot-outline.ts'
import { isShotTime, saysMoreThanTime, areTimes } from './shot-times.ts'
import { storyboardTextFields } from './storyboard-document.ts'
import { readSurroundings } from './surroundings.ts'

/** The shots of a text without tables: each has all lines from its first one up to the next. */
export function shotsInLines(
  lines: readonly OutlineLine[],
  { isBeginning, isPlace }: ListReading,
  columns: OwnColumns,
) {
  const rows: ShotRow[] = []
  const around = readSurroundings(columns)
  let shot: ReturnType<typeof openShot> | undefined
  const isApart: Test = line => line.isFirst && !line.sign && !line.depth && !isBeginning(line)
  // below the last shot, paragraphs are notes unless other shots have some as well
  const last = lines.findLastIndex(isBeginning)
  const end = lines.slice(lines.findIndex(isBeginning), last).some(isApart) ? lines.length : last
  for (const [index, line] of lines.entries()) {
    if (isBeginning(line)) rows.push((shot = openShot(line, around.take(), columns)).row)
    else if (isPlace(line) || (index > end && isApart(line) && shot?.isTold())) shot = undefined
    if (!shot) around.read(line.text, isPlace(line))
    else if (!isBeginning(line)) shot.add(line)
  }
  rows.at(-1)?.texts.push(...around.takeRest())
  return rows
}

function openShot(first: OutlineLine, texts: ShotRow['texts'], columns: OwnColumns) {
  const around = texts.length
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
    if (words && saysNothing(words)) return
    const mayBeTime = /^(durationSeconds|time|start|end)$/.test(heading)
    const isTime = mayBeTime && (isShotTime(words) || areTimes([words], true))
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
    const goesOn = isOpen || (!line.isFirst && !/^[^:：]{1,30}[:：]/.test(words)) // "Mood: sad" doesn't
    if (line.label) tell(line.label, words)
    else if (words && present && present !== described && goesOn) present[1] += (present[1] && '\n') + words
    else describe(words)
  }
  if (first.scene) texts.push(['scene', first.scene])
  add({ ...first, time: '', text: first.words })
  return { row, add, isTold: () => texts.length > around }
}
