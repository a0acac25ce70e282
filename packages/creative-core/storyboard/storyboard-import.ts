import { documentText } from '#creative-core/document-text'
import { readDocument, tableOf, type DocumentBlock } from '#creative-core/markdown/document-blocks'
import { headingOf } from './column-headings.ts'
import { isScreenplay } from './lists/screenplay.ts'
import { readJsonList, readSheet } from './sheets.ts'
import { openColumns, shotsOfRows } from './shot-rows.ts'
import { shotLengths } from './shot-times.ts'
import { filled } from './sorted-rows.ts'
import { storyboardShotLimit } from './storyboard-document.ts'
import { storyboardError } from './storyboard-errors.ts'
import { validateStoryboardShots } from './storyboard-shots.ts'
import type { StoryboardTable } from './storyboard-table.ts'
import { withoutGreetings } from './surroundings.ts'
import { shotsInTables } from './table-shots.ts'
import { linesOf } from './lists/text-lines.ts'
import { shotsInLines } from './lists/text-shots.ts'

/** "shots": tables or a list, never CSV and never a screenplay. */
export const importFormats = ['auto', 'csv', 'shots', 'screenplay'] as const
export type ImportFormat = (typeof importFormats)[number]

/** It has either a screenplay or shots. */
export type StoryboardImport = StoryboardTable & { screenplay: string }

/** What a board is corrected by. */
export type StoryboardReading = StoryboardImport & {
  /** The ids of shots that don't tell their length, and have the usual one. */
  untimed?: readonly string[]
}

export function importStoryboardText(...given: Parameters<typeof readStoryboardText>): StoryboardImport {
  const { screenplay, shots, columns } = readStoryboardText(...given)
  return { screenplay, shots, columns }
}

/** Makes shots of a text, or knows it for a screenplay. No words get lost: what no rule knows stays with its shot. */
export function readStoryboardText(
  given: string,
  usualSeconds: number,
  format: ImportFormat = 'auto',
): StoryboardReading {
  const text = given.replace(/^\ufeff/, '').replace(/\r\n?/g, '\n')
  const screenplay = () => ({ screenplay: documentText(text), shots: [], columns: [] })
  if (format === 'screenplay') return screenplay()

  const columns = openColumns()
  const blocks = withoutGreetings(
    blocksOf(text, format).flatMap(block => (isCopied(block) ? blocksOf(block.text, format) : block)),
  ).map(withLabels)
  let rows = shotsInTables(blocks, columns)
  if (!rows.length) {
    const lines = linesOf(blocks)
    if (format === 'auto' && isScreenplay(lines)) return screenplay()
    rows = shotsInLines(lines, columns)
  }
  if (rows.length > storyboardShotLimit) throw storyboardError('shotLimit')
  // a board without shots would be no success
  if (!rows.length && format === 'auto' && text.trim()) return screenplay()
  const lengths = shotLengths(rows.map(({ time }) => time))
  const shots = shotsOfRows(
    rows,
    columns.all(),
    lengths.map(seconds => seconds ?? usualSeconds),
  )
  validateStoryboardShots(shots, columns.all())
  const untimed = shots.flatMap(({ id }, at) => (lengths[at] === undefined ? id : []))
  return { screenplay: '', shots, columns: columns.all(), untimed }
}

function blocksOf(text: string, format: ImportFormat) {
  const records = readJsonList(text)
  if (records) return [{ ...tableOf(records), hasHeading: true }]
  const rows = format !== 'shots' && readSheet(text, format === 'csv')
  return rows ? [tableOf(rows)] : readDocument(withParagraphs(withItems(text)))
}

/** A message may count within its line: "Saturday: 1. a fox 2. snow 3. rain". Beside a list, that tells something else. */
function withItems(text: string) {
  const lines = text.split('\n').map(itemsIn)
  const items = lines.filter(({ length }) => length > 1).flat()
  const others = lines.flatMap(parts => (parts.length > 1 || !parts[0]!.trim() ? [] : parts))
  const isMessage =
    others.length + 1 < items.length && others.every(line => /^\s*\p{L}[^\d:：]*[:：]?$/u.test(line))
  return isMessage ? lines.flat().join('\n') : text
}

function itemsIn(line: string) {
  const parts = /^\s*[-*•]|\|/.test(line) ? [] : line.split(/(?<![^\s:：,，;；。])(?=\d{1,2}[.、)）](?!\d))/)
  const counts = parts.map(part => parseInt(part)).filter(Boolean)
  return counts.length > 2 && counts.every((count, at) => count === at + 1) ? parts : [line]
}

/** "**Arrival**" and "**Farewell**" begin paragraphs, also where no blank line parts them. */
const withParagraphs = (text: string) =>
  text.replace(/^.*\S.*(\n.*\S.*)*/gm, paragraph => {
    const lines = paragraph.split('\n')
    const isBold = lines.map(line => /^\*\*[^*]+\*\*$/.test(line))
    // in a list, a line may be bold as well
    const areAbove = isBold[0] && isBold.every((is, at) => !is || isBold[at + 1] === false)
    return areAbove ? lines.map((line, at) => (isBold[at] ? `\n${line}` : line)).join('\n') : paragraph
  })

/** A table may tell of a single shot: "Visual | A fox" below "Camera | Wide" says the same as "Visual: A fox". */
function withLabels(block: DocumentBlock): DocumentBlock {
  const [first = [], ...rows] = block.rows
  const headings = rows.map(cells => (cells.length === 2 ? headingOf(cells[0]!) : undefined))
  const areLabels = headings.includes('description') && 2 * headings.filter(Boolean).length > headings.length
  if (!areLabels) return block
  const saysShot = headingOf(first[0]!) || filled(first).length < 2 // "Element | Detail" doesn't
  const lines = (saysShot ? block.rows : rows).map(cells => filled(cells).join(': '))
  return { ...block, type: 'text', text: lines.join('\n'), rows: [], hasHeading: false }
}

/** Chat models write tables and scripts as code, so that they can be copied. Other code are programs. */
const isCopied = ({ type, language, text }: DocumentBlock) =>
  type === 'code' &&
  (readJsonList(text) !== undefined || /^(te?xt|plaintext|markdown|md|[ct]sv)?$/i.test(language))
