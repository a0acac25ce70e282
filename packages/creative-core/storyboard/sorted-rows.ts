import { headingOf, isColumnName, namesColumns } from './column-headings.ts'
import { isSceneHeading } from './scene-headings.ts'
import { isShotNumber } from './shot-beginning.ts'
import { areTimes } from './shot-times.ts'
import { simplified } from './simplified.ts'

export type Cells = readonly string[]

/** What a row of a table is: a heading belongs to the shots below it, and a sum is none of them. */
export type SortedRow = { kind: 'heading' | 'note' | 'names' | 'shot' | 'sum'; cells: Cells }

/** Above the names of its columns, a sheet may have its title and who made it. */
export const MOST_TITLES = 10

export const filled = (cells: Cells) => cells.filter(cell => cell.trim())
const isAlone = (cells: Cells) => filled(cells).length === 1

/** Sorts the rows of a table before anybody reads its cells. Of some, the document says that the first is the heading. */
export function sortRows(rows: readonly Cells[], hasHeading = false): SortedRow[] {
  const written = rows.filter(cells => filled(cells).length)
  const [start, end] = findNames(written, hasHeading)
  const names = joined(written.slice(start, end))
  const repeated = new Set([names, ...written.slice(start, end)].map(String)) // on each page
  const below = written.slice(end).filter(cells => !repeated.has(String(cells)))
  const codes = below.filter(cells => !isAlone(cells)).map(([first = '']) => isShotNumber(first.trim()))
  const areNumbered = 2 * codes.filter(Boolean).length > codes.length
  const isNumbered = areNumbered && ['number', undefined].includes(headingOf(names[0] ?? ''))

  function kindOf(cells: Cells): SortedRow['kind'] {
    const [first = '', ...others] = filled(cells)
    const heading = headingOf(simplified(first).split(':', 1)[0]!)
    if (heading === 'sum' || (!others.length && first !== cells[0] && areTimes([first]))) return 'sum'
    if (others.length) return others.length > 1 && filled(cells).every(isColumnName) ? 'names' : 'shot'
    if (heading === 'notes') return 'note'
    const isInPlaceOfNumber = isNumbered && first === cells[0] && !isShotNumber(first)
    return isSceneHeading(first) || isInPlaceOfNumber ? 'heading' : 'shot'
  }
  const isTitle = (cells: Cells) =>
    isAlone(cells) && (isSceneHeading(filled(cells)[0]!) || !simplified(String(cells)).includes(':'))
  return [
    ...written.slice(0, start).map(cells => ({ kind: isTitle(cells) ? 'heading' : 'note', cells }) as const),
    ...(names.length ? [{ kind: 'names', cells: names } as const] : []),
    ...below.map(cells => ({ kind: kindOf(cells), cells })),
  ]
}

/** From where to where the columns are named: in the row that has most of the usual names, or in two of them. */
function findNames(rows: readonly Cells[], hasHeading: boolean) {
  const above = rows.slice(0, MOST_TITLES)
  const end = above.findIndex(([first = '']) => isShotNumber(first))
  const top = end < 0 ? above : above.slice(0, end)
  const counts = top.map((cells, index) => {
    const [known, width] = [cells.filter(isColumnName).length, filled(cells).length]
    // titles and credits rarely fill as many columns
    const isBelowTitles = top.slice(0, index).every(row => isAlone(row) || filled(row).length < width)
    return namesColumns(cells) && (isBelowTitles || known === width) ? known : 0
  })
  const at = counts.indexOf(Math.max(1, ...counts))
  if (at < 0) {
    const marked = hasHeading && !top[0]?.some(cell => areTimes([cell])) ? 0 : undefined
    const other =
      marked ?? top.findIndex((cells, index) => namesTimes(cells, rows.slice(index + 1, index + 10)))
    return top[other] ? [other + (top[other].some(isColumnName) ? 0 : 1), other + 1] : [0, 0]
  }
  const start = at && areHalves(top.slice(at - 1)) ? at - 1 : at
  return [start, areHalves(top.slice(start)) ? start + 2 : start + 1]
}

/** Whether a row is none itself, but stands above a column of times. Its names may be in any language. */
const namesTimes = (names: Cells, rows: readonly Cells[]) =>
  filled(names).length > 2 &&
  !names.some(cell => areTimes([cell])) &&
  names.some((name, index) => {
    const cells = rows.flatMap(row => row[index]?.trim() || [])
    return name.trim() && cells.length > 1 && areTimes(cells)
  })

/** "Shot | Picture | | Length" may stand above " | Size | Action | ". */
const areHalves = ([upper = [], lower = []]: readonly Cells[]) =>
  !isAlone(upper) &&
  !lower[0]?.trim() &&
  lower.some((cell, index) => cell.trim() && (isColumnName(cell) || !upper[index]?.trim()))

const joined = ([upper = [], lower = []]: readonly Cells[]) =>
  (lower.length > upper.length ? lower : upper).map((name, index) => lower[index]?.trim() || name)
