import type { DocumentBlock } from '#creative-core/markdown/document-blocks'
import { headingOf, isColumnName, type Heading } from './column-headings.ts'
import { isShotNumber, onlyCounts } from './shot-beginning.ts'
import type { OwnColumns, ShotRow } from './shot-rows.ts'
import { areTimes, saysMoreThanTime } from './shot-times.ts'
import { filled, sortRows, type Cells, type SortedRow } from './sorted-rows.ts'
import { storyboardFields, storyboardTextFields } from './storyboard-document.ts'
import { exportedColumn, exportedReferences } from './storyboard-table.ts'
import { readSurroundings } from './surroundings.ts'

/** The shots of a document's tables, each in the scene and the segment of the headings above it. */
export function shotsInTables(blocks: readonly DocumentBlock[], columns: OwnColumns): ShotRow[] {
  const tables = new Map(
    blocks.flatMap(block =>
      block.type === 'table' ? [[block, sortRows(block.rows, block.hasHeading)]] : [],
    ),
  )
  const rows = [...tables.values()].flat()
  const lineCount = blocks.flatMap(linesOf).length
  const areNamed = rows.some(({ kind, cells }) => kind === 'names' && tellShots(cells))
  if (!areNamed && rows.filter(({ kind }) => kind === 'shot').length <= lineCount) return []

  const around = readSurroundings(columns)
  const shots: ShotRow[] = []
  for (const block of blocks) {
    for (const line of linesOf(block)) around.read(line, block.type === 'heading')
    const sorted = tables.get(block) ?? []
    let read = columnReader([], shotsFrom(sorted, 0), columns)
    for (const [index, { kind, cells }] of sorted.entries())
      if (kind === 'shot') {
        const { texts, ...shot } = read(cells)
        shots.push({ ...shot, texts: [...around.take(), ...texts] })
      } else {
        if (kind === 'names') read = columnReader(cells, shotsFrom(sorted, index + 1), columns)
        const told = kind === 'sum' ? filled(cells).slice(1).filter(saysMoreThanTime) : filled(cells)
        if (kind !== 'names' || !cells.some(isColumnName)) around.read(told.join(' · '), kind === 'heading')
      }
  }
  shots.at(-1)?.texts.push(...around.takeRest())
  return shots
}

const linesOf = ({ text }: DocumentBlock) => text.split('\n').filter(Boolean)

/** Whether names say what a shot has: one of its fields, or something besides its number. */
const tellShots = (names: Cells) =>
  names.some(name => storyboardFields.some(field => field === headingOf(name))) ||
  names.filter(headingOf).length > 1

/** Up to the next names. */
function shotsFrom(sorted: readonly SortedRow[], start: number) {
  const end = sorted.findIndex(({ kind }, index) => kind === 'names' && index >= start)
  const rows = sorted.slice(start, end < 0 ? undefined : end)
  return rows.filter(({ kind }) => kind === 'shot').map(({ cells }) => cells)
}

type Column = { name: string; heading: Heading | undefined; cells: readonly string[] }

/** Judges each column by its name and all of its cells, before any of them is read. */
function columnReader(names: Cells, rows: readonly Cells[], own: OwnColumns) {
  const width = rows.reduce((most, { length }) => Math.max(most, length), names.length)
  const columns = Array.from({ length: width }, (_, index): Column => {
    const name = names[index]?.trim() ?? ''
    const cells = rows.flatMap(row => row[index]?.trim() || [])
    const isNumber = (cell: string, at: number) => (name ? Number(cell) === at + 1 : isShotNumber(cell))
    const areNumbers = !index && width > 1 && cells.every(isNumber)
    return { name, heading: headingOf(name) ?? (areNumbers ? 'number' : undefined), cells }
  })
  const exported = columns.map(({ name }) => exportedColumn(name))
  own.add(exported.filter(column => column !== undefined))

  const times = findTimes(columns)
  /** What a shot has no words for. */
  const isRead = (cell: string, index: number) =>
    (times.includes(index) && !saysMoreThanTime(cell)) ||
    (columns[index]!.heading === 'number' && onlyCounts(cell.trim())) ||
    (columns[index]!.heading === 'references' && cell.startsWith('['))
  const isDescribed = columns.some(({ heading }) => heading === 'description')
  const places = columns.map(({ name, heading, cells }, index) => {
    if (exported[index]) return exported[index].id
    if (storyboardTextFields.some(field => field === heading)) return heading!
    if (cells.every(cell => isRead(cell, index))) return ''
    if (heading === 'number' || heading === 'notes')
      return name ? own.placeOf(name) : own.placeOfNote(cells[0]!)
    return name && isDescribed ? own.placeOf(name) : 'description'
  })

  return (row: Cells): ShotRow => ({
    texts: row.flatMap((cell, index) => (isRead(cell, index) ? [] : [[places[index]!, cell]])),
    time: times.flatMap(index => row[index] || []).join(' - '),
    references: row.flatMap((cell, index) =>
      columns[index]!.heading === 'references' && cell.startsWith('[') ? exportedReferences(cell) : [],
    ),
  })
}

/** The column with the lengths of shots, or those with their beginnings and ends. */
function findTimes(columns: readonly Column[]) {
  const [length, start, end] = ['durationSeconds', 'start', 'end'].map(name =>
    columns.findIndex(({ heading }) => heading === name),
  ) as [number, number, number]
  if (length >= 0) return [length]
  if (start >= 0 && end >= 0) return [start, end]
  const at = columns.findLastIndex(({ name, heading, cells }) => {
    if (heading === 'time' || heading === 'start') return cells.length > 0 && areTimes(cells, true)
    // under a name that says nothing of time, bare numbers and minutes are something else
    const hasUnit = (cell: string) => /[^\d.,\s]/.test(cell) && !/\d\s*(m|分)/i.test(cell)
    return !heading && cells.length > 0 && areTimes(cells) && (!name || cells.every(hasUnit))
  })
  return at < 0 ? [] : [at]
}
