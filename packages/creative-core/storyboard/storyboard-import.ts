import { documentText } from '#creative-core/document-text'
import { readDocument } from '#creative-core/markdown/document-blocks'
import { openColumns, shotsOfRows } from './shot-rows.ts'
import { isScreenplay, outlineOf, shotBeginnings } from './shot-outline.ts'
import { storyboardShotLimit } from './storyboard-document.ts'
import { storyboardError } from './storyboard-errors.ts'
import { validateStoryboardShots } from './storyboard-shots.ts'
import type { StoryboardTable } from './storyboard-table.ts'
import { mayBeSheet, readOneColumn, readSheet, shotsInTables } from './table-shots.ts'
import { shotsInLines, withoutGreeting } from './text-shots.ts'

/** "shots": tables or a list, never CSV and never a screenplay. */
export const importFormats = ['auto', 'csv', 'shots', 'screenplay'] as const
export type ImportFormat = (typeof importFormats)[number]

/** It has either a screenplay or shots. */
export type StoryboardImport = StoryboardTable & { screenplay: string }

/**
 * Makes shots of a table, a list, named shots, lines or paragraphs, and knows a screenplay. No words get lost: what no
 * rule knows stays with its shot.
 */
export function importStoryboardText(
  given: string,
  durationSeconds: number,
  format: ImportFormat = 'auto',
): StoryboardImport {
  const text = given.replace(/^\ufeff/, '').replace(/\r\n?/g, '\n')
  const columns = openColumns()
  const screenplay = () => ({ screenplay: documentText(text), shots: [], columns: [] })
  if (format === 'screenplay') return screenplay()

  // exports begin with a quote; the signs of other cells may have been escaped by the app's editor
  const rows = withoutBlankEnds(text)
  const isVerbatim = rows.startsWith('"')
  const sheet =
    format === 'csv'
      ? (readSheet(rows) ?? readOneColumn(rows))
      : format === 'auto' && mayBeSheet(rows) && readSheet(isVerbatim ? rows : documentText(rows))
  const blocks = sheet ? [sheet] : readDocument(text)
  const groups = shotsInTables(blocks, columns)
  if (!groups.length) {
    const lines = outlineOf(blocks)
    if (format === 'auto' && isScreenplay(lines)) return screenplay()
    const film = withoutGreeting(lines)
    groups.push(shotsInLines(film, shotBeginnings(film), columns))
  }

  const count = groups.flat().length
  if (count > storyboardShotLimit) throw storyboardError('shotLimit')
  // a board without shots would be no success
  if (!count && format === 'auto' && text.trim()) return screenplay()
  const shots = groups.flatMap(rows => shotsOfRows(rows, durationSeconds))
  validateStoryboardShots(shots, columns.all())
  return { screenplay: '', shots, columns: columns.all() }
}

/** Blank lines around a few rows would be most of a sheet. Its own first and last cell may be empty. */
function withoutBlankEnds(text: string) {
  const [start, end] = [text.length - text.trimStart().length, text.trimEnd().length]
  const lineEnd = text.indexOf('\n', end)
  return text.slice(text.lastIndexOf('\n', start) + 1, lineEnd < 0 ? undefined : lineEnd)
}
