// i18n-ignore-file: these are words that files have
import type { StatusError } from '#contracts/errors'
import type { DocumentBlock } from '#creative-core/markdown/document-blocks'
import { headingOf, isColumnName, namesColumns, type Heading } from './column-headings.ts'
import { isShotNumber } from './shot-beginning.ts'
import type { OwnColumns, ShotRow } from './shot-rows.ts'
import { saysMoreThanTime, timeCellReader } from './shot-times.ts'
import { storyboardError } from './storyboard-errors.ts'
import { exportedColumn, exportedReferences } from './storyboard-table.ts'
import { parseCsvRows, type Comma } from './table-rows.ts'
import { readSurroundings } from './text-shots.ts'

/** These name a column for which a shot has no field. */
const withoutField = new Set<Heading | undefined>(['number', 'notes', 'other', undefined])
/** Above the names of a table's columns there may be its title. */
const MOST_TITLES = 4

/** The sum of the lengths is no shot, and what else such a row says is a note. */
const TOTAL = /^\s*(total|合计|总计|总时长)\s*[:：]?\s*$/i

const filled = (cells: readonly string[]) => cells.filter(cell => cell.trim())

const beginningOf = (text: string) => text.split('\n', MOST_TITLES + 1).join('\n')
/** Else there is no need to look closer. */
export const mayBeSheet = (text: string) => /[\t;,]/.test(beginningOf(text))

/** The cells of a spreadsheet, or of a file with commas, as a table. Prose has commas, too. */
export function readSheet(text: string): DocumentBlock | undefined {
  for (const comma of ['\t', ';', ','] as const) {
    const rows = beginningOf(text).includes(comma) && unlessBroken(() => parseCsvRows(text, comma))
    if (rows && isSheet(rows, comma)) return { ...asTable, rows }
  }
}
const asTable = { type: 'table', text: '', hasHeading: false, sign: '', depth: 0 } as const

/** A file of CSV may have no commas at all, but it has a heading. */
export function readOneColumn(text: string): DocumentBlock {
  const rows = parseCsvRows(text)
  if (findHeadings(rows) === undefined) throw storyboardError('import')
  return { ...asTable, rows }
}

function isSheet(rows: readonly string[][], comma: Comma) {
  const isMost = (isKind: (cells: readonly string[]) => boolean) =>
    2 * rows.filter(isKind).length > rows.length
  if (!isMost(hasCells)) return false
  if (unlessBroken(() => findHeadings(rows)) !== undefined) return true
  const isTime = timeCellReader()
  const tellsTime = (cell: string, index: number, cells: readonly string[]) =>
    (comma === ';' || HAS_UNIT.test(cell) || isOwnCell(cell, cells[index - 1])) && isTime(cell)
  const isRow = (cells: readonly string[]) =>
    isShotNumber(cells[0]!)
      ? cells.slice(1).some(saysMoreThanTime) // "12,50" is one number
      : !ITEM.test(cells[0]!) && cells.some(tellsTime)
  return comma === '\t'
    ? rows.every(cells => hasCells(cells) || !filled(cells).length)
    : isMost(cells => hasCells(cells) && isRow(cells))
}

function unlessBroken<Result>(read: () => Result) {
  try {
    return read()
  } catch (error) {
    if ((error as StatusError).code !== 'storyboard:import') throw error
  }
}

/** "1. A fox, 4s" */
const ITEM = /^\s*([-*+•]|\d+[.、)）])\s*\S/
const HAS_UNIT = /[^\d.,\s]/
/** "A fox,5" tells a time. "Anna, 30" and "Size 12,50" don't. */
const isOwnCell = (cell: string, before = '') => /^\d/.test(cell) && /\D$/.test(before)

const hasCells = (cells: readonly string[]) => cells.length > 1

/** The row that names the columns, if there is one: below a title, say. */
function findHeadings(rows: readonly string[][]) {
  for (const [index, row] of rows.slice(0, MOST_TITLES + 1).entries()) {
    if (namesColumns(row)) return index
    if (filled(row).length > 1) return
  }
}

/** The shots of a document's tables, each in the scene and the segment of the headings above it. */
export function shotsInTables(blocks: readonly DocumentBlock[], columns: OwnColumns): ShotRow[][] {
  const tables = new Map(
    blocks.filter(({ type }) => type === 'table').map(table => [table, withHeadings(table)]),
  )
  if (!tables.size) return []
  const rowCount = [...tables.values()].flatMap(({ rows }) => rows).length
  const lineCount = blocks.flatMap(({ text }) => text.split('\n').filter(Boolean)).length
  if (![...tables.values()].some(({ names }) => namesFields(names)) && rowCount <= lineCount) return []

  const around = readSurroundings(columns)
  const groups: ShotRow[][] = []
  for (const block of blocks) {
    const { titles, names, rows, sums } = tables.get(block) ?? { titles: [], names: [], rows: [], sums: [] }
    for (const title of titles) around.read(title, true)
    if (names.length && !names.some(isColumnName)) around.read(filled(names).join(' · '), false)
    for (const line of block.text.split('\n').filter(Boolean)) around.read(line, block.type === 'heading')
    const shots = namesFields(names) ? readColumns(names, rows, columns) : readCells(rows)
    for (const shot of shots) shot.texts.unshift(...around.take())
    if (shots.length) groups.push(shots)
    for (const note of sums.filter(saysMoreThanTime)) around.read(note, false)
  }
  groups
    .at(-1)
    ?.at(-1)!
    .texts.push(...around.takeRest())
  return groups
}

function withHeadings({ rows, hasHeading }: DocumentBlock) {
  const isTime = timeCellReader()
  const isShot = (cells: readonly string[]) => isShotNumber(cells[0] ?? '') || cells.some(isTime)
  const at = hasHeading && !isShot(rows[0]!) ? 0 : findHeadings(rows)
  const below = rows.slice(at === undefined ? 0 : at + 1).filter(cells => filled(cells).length)
  const isSum = (cells: readonly string[]) => TOTAL.test(filled(cells)[0]!)
  return {
    titles: rows.slice(0, at ?? 0).flatMap(filled),
    names: at === undefined ? [] : rows[at]!,
    rows: below.filter(cells => !isSum(cells)),
    sums: below.filter(isSum).flatMap(cells => filled(cells).slice(1)),
  }
}

/** Whether the columns' names say what a shot has. */
const namesFields = (names: readonly string[]) =>
  names.some(name => exportedColumn(name) === undefined && !withoutField.has(headingOf(name)))

/** Without such names, all but a shot's number and its time describe it. */
function readCells(rows: readonly string[][]): ShotRow[] {
  const isTime = timeCellReader()
  return rows.map(row => {
    const [first = '', ...others] = filled(row)
    const cells = others.length && isShotNumber(first.trim()) ? others : [first, ...others]
    const time = cells.findLastIndex(isTime)
    const isOnlyTime = cells.length === 1
    return {
      texts: cells
        .filter((_, index) => index !== time || isOnlyTime)
        .map(text => ['description', text.trim()]),
      time: isOnlyTime ? '' : (cells[time] ?? ''),
    }
  })
}

function readColumns(names: readonly string[], rows: readonly string[][], own: OwnColumns): ShotRow[] {
  const exported = names.map(exportedColumn)
  own.add(exported.filter(column => column !== undefined))
  const headings = names.map(headingOf)
  const cellsAt = (index: number) => rows.map(row => (row[index] ?? '').trim()).filter(Boolean)
  const isFree = (index: number) => withoutField.has(headings[index]) && !exported[index]
  const findFree = (isColumn: (cells: string[]) => boolean) =>
    names.findIndex((_, index) => isFree(index) && cellsAt(index).length > 0 && isColumn(cellsAt(index)))

  const times = headings.includes('durationSeconds') ? -1 : findFree(areTimes)
  if (times >= 0) headings[times] = 'durationSeconds'
  if (isFree(0) && cellsAt(0).every((cell, index) => parseInt(cell) === index + 1)) headings[0] = 'number'
  const isDescribed = headings.includes('description')
  /** It only numbers its shot, or is what an export writes. */
  const isRead = (cell: string, heading?: Heading) =>
    (heading === 'number' && isShotNumber(cell.trim())) || (heading === 'references' && cell.startsWith('['))
  const places = names.map((name, index) => {
    const heading = headings[index]
    if (!isFree(index) && heading !== 'references') return heading
    const isOwn = name.trim() && (isDescribed || heading === 'notes')
    return isOwn && cellsAt(index).some(cell => !isRead(cell, heading))
      ? own.placeOf(name.trim())
      : 'description'
  })

  return rows.map(row => {
    const texts: ShotRow['texts'] = []
    const shot: ShotRow = { texts, time: '', exported: { references: [], custom: {} } }
    row.forEach((cell, index) => {
      const [heading, column] = [headings[index], exported[index]]
      if (!cell) return
      if (column) shot.exported!.custom[column.id] = column.type === 'number' ? Number(cell) : cell
      else if (heading === 'durationSeconds') shot.time = cell
      else if (!isRead(cell, heading)) texts.push([places[index] ?? 'description', cell])
      else if (heading === 'references') shot.exported!.references = exportedReferences(cell)
    })
    return shot
  })
}

/** Bare numbers are something else. */
function areTimes(cells: readonly string[]) {
  const isTime = timeCellReader()
  return cells.every(cell => HAS_UNIT.test(cell) && isTime(cell))
}
