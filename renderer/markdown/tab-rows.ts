/*
 * Turns tabbed rows into a token of marked's own table type, so marked's table renderer draws
 * them; for other text it returns nothing, and marked tries its other rules.
 */
import type { TokenizerAndRendererExtension, Tokens } from 'marked'
import { tabRowsAt } from '#creative-core/markdown/tab-rows'
import { namesColumns } from '#creative-core/storyboard/column-headings'

/** Shows rows with tabs between their cells as a table. Where none of them names the columns, its heading is empty. */
export const tabRows: TokenizerAndRendererExtension = {
  name: 'tabRows',
  level: 'block',
  tokenizer(text) {
    const found = tabRowsAt(text)
    if (!found) return
    const { source, rows } = found
    const columns = rows
      .reduce((longest, cells) => (cells.length > longest.length ? cells : longest))
      .map((_, at) => at)
    const tableRow = (cells: readonly string[], header: boolean): Tokens.TableCell[] =>
      columns.map(column => {
        // A row shorter than the longest is filled up with empty cells: of three columns, ['a']
        // gives 'a', '' and ''.
        const text = cells[column]?.trim() ?? ''
        return { text, tokens: this.lexer.inline(text), header, align: null }
      })
    // Without names, the added [] becomes the heading, and no row is lost from the body.
    const [first, ...others] = namesColumns(rows[0]!) ? rows : [[], ...rows]
    return {
      type: 'table',
      raw: source,
      align: columns.map(() => null),
      header: tableRow(first!, true),
      rows: others.map(cells => tableRow(cells, false)),
    }
  },
}
