import { cellsIn, hasBlocks, isTableRule, parseBlocks, parseLine } from './document-parser.ts'
import { MARK_TAG } from './html-as-markdown.ts'
import { tabRowsAt } from './tab-rows.ts'

/** What a document says, without marks, escapes and entities. */
export type DocumentBlock = {
  type: 'heading' | 'text' | 'code' | 'rule' | 'table'
  /** With its line breaks. */
  text: string
  /** That a block of code is marked with, such as "markdown". */
  language: string
  /** A table's, the first of which is its heading if the document says so. */
  rows: string[][]
  hasHeading: boolean
  /** Of the item that begins with it: a bullet, or the number that is written. */
  sign: string
  /** In how many lists it stands. */
  depth: number
}

const types: Record<string, DocumentBlock['type']> = {
  ...{ heading_open: 'heading', paragraph_open: 'text', hr: 'rule', table: 'table' },
  ...{ fence: 'code', code_block: 'code' },
}

const paragraph: Omit<DocumentBlock, 'text'> = {
  type: 'text',
  language: '',
  rows: [],
  hasHeading: false,
  sign: '',
  depth: 0,
}

/** Rows that say nothing of a heading. */
export const tableOf = (rows: string[][]): DocumentBlock => ({ ...paragraph, type: 'table', text: '', rows })

/** Reads a document block by block, lists item by item. Rows with tabs between their cells are a table. */
export function readDocument(markdown: string): DocumentBlock[] {
  if (!markdown.includes('\t')) return readBlocks(markdown)
  const blocks: DocumentBlock[][] = []
  const others: string[] = []
  const readOthers = () => blocks.push(readBlocks(others.splice(0).join('\n\n')))
  for (const part of markdown.split(/\n *\n/)) {
    const rows = tabRowsAt(part)?.rows
    if (rows) {
      readOthers()
      blocks.push([tableOf(rows)])
    } else others.push(part)
  }
  readOthers()
  return blocks.flat()
}

/** What it says, for previews that are too small for its structure. */
export const documentWords = (markdown: string) =>
  readDocument(markdown)
    .flatMap(({ text, rows }) => text || rows.map(cells => cells.join(' ')))
    .join('\n')

function readBlocks(markdown: string): DocumentBlock[] {
  if (!hasBlocks(markdown))
    return markdown
      .split(/\n\s*\n/)
      .filter(text => text.trim())
      .map(text => ({ ...paragraph, text: plainText(text.trim()) }))
  const blocks: DocumentBlock[] = []
  let [sign, depth] = ['', 0]
  for (const { type: name, nesting, content, info, markup } of parseBlocks(markdown)) {
    if (name.endsWith('_list_open') || name.endsWith('_list_close')) depth += nesting
    if (name === 'list_item_open') sign = info + markup
    const type = types[name]
    if (name === 'inline') blocks.at(-1)!.text = plainText(content)
    if (!type) continue
    const table = type === 'table' ? readTable(content) : { rows: [], hasHeading: false }
    const code =
      type === 'code' ? { text: content.trimEnd(), language: info.trim() } : { text: '', language: '' }
    blocks.push({ type, ...code, ...table, sign, depth })
    sign = ''
  }
  return blocks
}

function readTable(text: string) {
  const lines = text.split('\n').filter(line => line.trim())
  const hasRule = isTableRule(lines[1] ?? '')
  const [heading = [], ...rows] = lines
    .filter((_, index) => index !== 1 || !hasRule)
    .map(line => cellsIn(line).map(cell => plainText(cell.replaceAll('\\|', '|'))))
  const hasHeading = hasRule && heading.some(Boolean)
  return { rows: hasRule && !hasHeading ? rows : [heading, ...rows], hasHeading }
}

function plainText(line: string) {
  if (!/[\\&<*_~`[]/.test(line)) return line
  let text = ''
  let link = { start: 0, address: '' }
  for (const token of parseLine(line)) {
    const { type, content, markup } = token
    if (type === 'softbreak' || type === 'hardbreak') text += '\n'
    else if (type === 'html_inline' && MARK_TAG.test(content)) text += /^<br/i.test(content) ? '\n' : ''
    else if (type === 'image') text += content || String(token.attrGet('src'))
    else if (type === 'link_open')
      link = { start: text.length, address: markup === 'autolink' ? '' : String(token.attrGet('href')) }
    // a reader of plain text would miss where it leads
    else if (type === 'link_close') text += link.address && ` (${link.address})`
    else text += content
  }
  return text
}
