import type { DocumentBlock } from '#creative-core/markdown/document-blocks'
import { headingOf, saysNothing, type Heading } from './column-headings.ts'
import { isShotNumber, onlyCounts, readShotBeginning } from './shot-beginning.ts'
import type { OwnColumns, ShotRow } from './shot-rows.ts'
import { areTimes, isHour, saysMoreThanTime } from './shot-times.ts'
import { filled, sortRows, type Cells } from './sorted-rows.ts'
import { storyboardFields, storyboardTextFields } from './storyboard-document.ts'
import { exportedColumn, exportedReferences } from './storyboard-table.ts'
import { readSurroundings } from './surroundings.ts'
import { timeReader, type TimeReader } from './time-mentions.ts'

/** The shots of a document's tables, each in the scene and the segment of the headings above it. */
export function shotsInTables(blocks: readonly DocumentBlock[], columns: OwnColumns): ShotRow[] {
  const tables = blocks.map(({ rows, hasHeading }) => sortRows(rows, hasHeading))
  const rows = tables.flat()
  const areNamed = rows.some(({ kind, cells }) => kind === 'names' && tellShots(cells))
  const areFew = rows.filter(({ kind }) => kind === 'shot').length <= blocks.flatMap(linesOf).length
  if (areFew && !areNamed) return []

  const around = readSurroundings(columns)
  const shots: ShotRow[] = []
  const counts = tables.map(rows => rows.some(({ kind, cells }) => kind === 'names' && countShots(cells)))
  for (const [at, block] of blocks.entries()) {
    for (const line of linesOf(block)) around.read(line, block.type === 'heading')
    // beside shots with numbers or times, a table without either lists characters or props
    const isAside = block.hasHeading && !counts[at] && counts.includes(true)
    const below = tables[at]!.flatMap(({ kind, cells }) => (kind === 'shot' ? [cells] : []))
    let read: ReturnType<typeof columnReader> | undefined
    for (const { kind, cells } of tables[at]!)
      if (isAside) around.read(filled(cells).join(' · '), false)
      else if (kind === 'names') read = columnReader(cells, below, columns)
      else if (kind === 'shot') {
        read ??= columnReader([], below, columns)
        const { texts, ...shot } = read(cells)
        shots.push({ ...shot, texts: [...around.take(), ...texts] })
      } else {
        const told = kind === 'sum' ? filled(cells).slice(1).filter(saysMoreThanTime) : filled(cells)
        around.read(told.join(' · '), kind === 'heading')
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

/** Whether names say that there is a number or a time for each shot. */
const countShots = (names: Cells) =>
  names.some(name => /^(number|durationSeconds|time|start)$/.test(headingOf(name) ?? ''))

type Column = { index: number; name: string; heading: Heading | undefined; cells: Cells }

/** Judges each column by its name and all of its cells, before any of them is read. */
function columnReader(names: Cells, rows: readonly Cells[], own: OwnColumns) {
  const width = rows.reduce((most, { length }) => Math.max(most, length), names.length)
  const written = Array.from({ length: width }, (): string[] => [])
  for (const row of rows) row.forEach((cell, index) => cell.trim() && written[index]!.push(cell.trim()))
  const readTime = timeReader(written.flat())
  const headings = names.map(headingOf)
  const isFramed = headings.includes('description') && !headings.includes('shotSize')
  const columns = written.map((cells, index): Column => {
    const name = names[index]?.trim() ?? ''
    const isNumber = (cell: string, at: number) => (name ? Number(cell) === at + 1 : isShotNumber(cell))
    const areNumbers = !index && width > 1 && cells.every(isNumber)
    let heading = headings[index] ?? (areNumbers ? 'number' : undefined)
    // "Shot" may as well stand above "Wide", or above what is seen
    if (heading === 'number' && cells.length && !cells.some(cell => tellsNumber(cell, readTime)))
      heading = isFramed ? 'shotSize' : undefined
    return { index, name, heading, cells }
  })
  own.add(columns.flatMap(({ name }) => exportedColumn(name) ?? []))
  const isExport = names.includes('durationSeconds') // with each cell as it was
  const times = findTimes(columns)
  const isDescribed = columns.some(({ heading }) => heading === 'description')
  const [number, references] = (['number', 'references'] as const).map(name =>
    columns.findIndex(({ heading }) => heading === name),
  ) as [number, number]

  const readers = columns.map(column => {
    const { name, heading, cells } = column
    const exported = exportedColumn(name)?.id
    const says = (cell: string) =>
      cell !== '' &&
      (isExport || !saysNothing(cell)) &&
      !(times.includes(column) && !saysMoreThanTime(cell)) &&
      !(heading === 'number' && onlyCounts(cell.trim())) &&
      !(heading === 'references' && cell.startsWith('['))
    const isOwn = cells.some(says) && (heading === 'number' || (name && (isDescribed || heading === 'notes')))
    const ownPlace = () => (name ? own.placeOf(name) : own.placeOfNote(cells[0]!))
    const known = exported ?? storyboardTextFields.find(field => field === heading)
    const place = known ?? (isOwn ? ownPlace() : 'description')
    const isMerged = heading === 'scene' && references < 0 // one cell may go over all shots of a scene
    let last = ''
    return (cell: string): ShotRow['texts'] => {
      last = cell.trim() || !isMerged ? cell : last
      return says(last) ? [[place, last]] : []
    }
  })
  return (row: Cells): ShotRow => {
    const texts = row.flatMap((cell, index) => readers[index]!(cell))
    let time = times.flatMap(({ index }) => row[index] || []).join(' - ')
    // where no column tells it, it may stand behind the shot's number or among its words, as in a list
    time ||= readTime(readShotBeginning(row[number] ?? '', '').words, true).time
    for (const [at, [place, text]] of texts.entries()) {
      const told = !time && place === 'description' && saysMoreThanTime(text) && readTime(text, false)
      if (told && told.time) [time, texts[at]] = [told.time, [place, told.words]]
    }
    const isRead = row[references]?.startsWith('[')
    return { texts, time, references: isRead ? exportedReferences(row[references]!) : [] }
  }
}

function tellsNumber(cell: string, readTime: TimeReader) {
  const { sign, isNamed, words } = readShotBeginning(cell, '')
  return sign !== '' || isNamed || isShotNumber(readTime(words, false).words)
}

/** The column with the lengths of shots, or those with their beginnings and ends. */
function findTimes(columns: readonly Column[]) {
  const named = (name: Heading) => columns.filter(({ heading }) => heading === name).slice(0, 1)
  const cues = [...named('start'), ...named('end')]
  if (named('durationSeconds').length) return named('durationSeconds')
  if (cues.length > 1 && !cues.every(({ cells }) => cells.every(isHour))) return cues
  const areKnown = columns.some(({ heading }) => storyboardFields.some(field => field === heading))
  const times = columns.filter(({ name, heading, cells }) => {
    if (heading === 'time' || heading === 'start') return cells.length && areTimes(cells, true)
    // beside names that we know, bare numbers and minutes below another one are something else
    const hasUnit = (cell: string) => /[^\d.,\s]/.test(cell) && !/\d\s*(m|分)/i.test(cell)
    return !heading && cells.length && areTimes(cells) && (!name || !areKnown || cells.every(hasUnit))
  })
  return times.slice(-1)
}
