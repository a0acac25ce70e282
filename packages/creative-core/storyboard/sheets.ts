import type { StatusError } from '#contracts/errors'
import { isRecord, parseJson, recordsOf, type JsonRecord } from '#contracts/json'
import { documentText } from '#creative-core/document-text'
import { isShotNumber } from './shot-beginning.ts'
import { areTimes } from './shot-times.ts'
import { filled, MOST_TITLES, sortRows, type Cells } from './sorted-rows.ts'
import { storyboardError } from './storyboard-errors.ts'
import { parseCsvRows, type Comma } from './table-rows.ts'

/** The rows of a spreadsheet's cells, or of a file with commas. Prose has commas, too, but no file of CSV is prose. */
export function readSheet(text: string, isCsv: boolean): string[][] | undefined {
  const isVerbatim = /^\s*"/.test(text) // as exports begin; the app's editor escapes the signs of other cells
  const beginning = text.trimStart().split('\n', MOST_TITLES).join('\n')
  const mayBeSheet = /[\t;,]/.test(beginning) && (isVerbatim || !/^ {0,3}(```|~~~)/m.test(text))
  const cells = isVerbatim || !mayBeSheet ? text : documentText(text)
  for (const comma of mayBeSheet ? (['\t', ';', ','] as const) : [])
    try {
      const rows = beginning.includes(comma) && parseCsvRows(cells, comma)
      if (rows && isSheet(rows, comma)) return rows
    } catch (error) {
      if ((error as StatusError).code !== 'storyboard:import') throw error
    }
  if (!isCsv) return
  const rows = parseCsvRows(text) // it may have a single column
  if (!namesOf(rows).length) throw storyboardError('import')
  return rows
}

/** The rows of a list in JSON, below the names of its values. Each has what is said of all of them, too. */
export function readJsonList(text: string): string[][] | undefined {
  const records = /^\s*[[{]/.test(text) ? recordsIn(parseJson(text)) : []
  if (records.length < 2) return
  const names = [...new Set(records.flatMap(Object.keys))]
  return [names, ...records.map(record => names.map(name => wordsOf(record[name])))]
}

function recordsIn(value: unknown): JsonRecord[] {
  if (Array.isArray(value)) return value.flatMap(recordsIn)
  if (!isRecord(value)) return []
  const list = Object.keys(value).findLast(name => recordsOf(value[name]).length) // the first may be of characters
  if (list === undefined) return [value]
  const { [list]: records, ...others } = value
  return recordsIn(records).map(record => ({ ...others, ...record }))
}

const wordsOf = (value: unknown): string =>
  typeof value === 'object'
    ? Object.values(value ?? {})
        .map(wordsOf)
        .join(', ')
    : String(value ?? '')

const namesOf = (rows: readonly Cells[]) =>
  filled(sortRows(rows).find(({ kind }) => kind === 'names')?.cells ?? [])

function isSheet(rows: readonly Cells[], comma: Comma) {
  const written = rows.filter(cells => filled(cells).length)
  const areMost = (isKind: (cells: Cells) => boolean) => 2 * written.filter(isKind).length > written.length
  const hasCells = (cells: Cells) => cells.length > 1
  if (!areMost(hasCells)) return false
  if (comma === '\t' && written.every(hasCells)) return true
  // "Anna, 30" and "Size 12,50" are no cells
  const isPart = (cell: string, index: number, cells: Cells) =>
    index > 0 && (/^\s/.test(cell) || (comma === ',' && /\d$/.test(cells[index - 1]!) && /^\d/.test(cell)))
  const isShot = (cells: Cells) => isShotNumber(cells[0]!) || cells.some(cell => areTimes([cell]))
  return namesOf(rows).length > 1 || areMost(cells => hasCells(cells) && !cells.some(isPart) && isShot(cells))
}
