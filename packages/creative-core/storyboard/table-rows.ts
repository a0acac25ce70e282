import { storyboardError } from './storyboard-errors.ts'

/** What stands between cells. */
export type Comma = ',' | ';' | '\t'

/** A quote opens a field only at its very start; cells aren't trimmed. Spreadsheets copy their cells with tabs between, and write files with semicolons where the comma is decimal. */
export function parseCsvRows(text: string, comma: Comma = ',') {
  const rows: string[][] = []
  let row: string[] = []
  let at = 0
  const separator = new RegExp(`[${comma}\\n]|$`, 'g')
  while (at < text.length || row.length) {
    let quoted = ''
    if (text[at] === '"') {
      let end = at
      do end = text.indexOf('"', end + 1)
      while (end >= 0 && text[end + 1] === '"' && ++end)
      if (end < 0) throw storyboardError('import')
      quoted = text.slice(at + 1, end).replaceAll('""', '"')
      at = end + 1
    }
    separator.lastIndex = at
    const { index } = separator.exec(text)!
    row.push(quoted + text.slice(at, index))
    at = index + 1
    if (text[index] === comma) continue
    rows.push(row)
    row = []
  }
  return rows
}

export const writeCsvRows = (rows: readonly string[][]) =>
  rows.map(cells => cells.map(cell => `"${cell.replaceAll('"', '""')}"`).join(',')).join('\n')

export function writeMarkdownTable([header = [], ...rows]: readonly string[][]) {
  const escape = (cell: string) =>
    cell
      .replace(/\r\n?|\n/g, '\n')
      .replace(/[&\\<>*_~`[\]]|[^\S\n]/g, sign => `&#${sign.charCodeAt(0)};`) // a reader drops blanks at the ends
      .replaceAll('|', '\\|')
      .replaceAll('\n', '<br>')
  return [header, header.map(() => '---'), ...rows]
    .map(cells => `| ${cells.map(escape).join(' | ')} |`)
    .join('\n')
}
