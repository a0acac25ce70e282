import { parseCsvRows } from '#creative-core/storyboard/table-rows'

/** With words behind it, a sign begins a list, a heading or a quote; alone in its cell, it is one. */
const MARKUP = /^ {0,3}(?:(?:[-*+•]|\d+[.)]|#{1,6}) +\S|[>|`~<])/
/** A stranger's file may have a row of thousands of cells, and thousands of others that would have to be as long. */
const MOST_COLUMNS = 100
const ITEM = /^\s*(?:[-*+•·]|\d+[.)])$/

/** The rows that a text begins with, as spreadsheets copy them: with tabs between their cells. */
export function tabRowsAt(text: string) {
  if (!text.split('\n', 2).some(line => line.includes('\t'))) return
  const [source] = text.split(/\n *(?:\n|$)/, 1) as [string]
  if (MARKUP.test(source)) return
  const rows = readRows(source)
  const wordsIn = (cells: readonly string[]) => cells.filter(cell => cell.trim()).length
  // what only begins with tabs is indented
  const isRow = (cells: readonly string[]) =>
    cells.length > 1 && (cells[0]!.trim() !== '' || wordsIn(cells) > 1)
  const isList = rows.every(([first, ...others]) => ITEM.test(first!) && others.length < 2)
  const isTable = 2 * rows.filter(isRow).length > rows.length && rows.some(cells => wordsIn(cells) > 1)
  const isNarrow = rows.every(cells => cells.length <= MOST_COLUMNS)
  if (rows.length > 1 && isTable && isNarrow && !isList) return { source, rows }
}

function readRows(text: string) {
  try {
    return parseCsvRows(text, '\t')
  } catch {
    return [] // a quote has no end
  }
}
