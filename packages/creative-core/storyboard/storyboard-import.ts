// i18n-ignore-file: these are words that files have
import type { StatusError } from '#contracts/errors'
import { storyboardColumnLimit, storyboardShotLimit } from './storyboard-document.ts'
import { storyboardError } from './storyboard-errors.ts'
import { normalizeStoryboardShot, validateStoryboardShots } from './storyboard-shots.ts'
import { parseStoryboardColumns, type StoryboardTable } from './storyboard-table.ts'
import { parseCsvRows, splitMarkdownTableRow } from './table-rows.ts'

/** "shots": tables or a list, never CSV and never a screenplay. */
export const importFormats = ['auto', 'csv', 'shots', 'screenplay'] as const
export type ImportFormat = (typeof importFormats)[number]

/** It has either a screenplay or shots. */
export type StoryboardImport = StoryboardTable & { screenplay: string }

/** Makes shots of CSV, markdown tables, a list or paragraphs, and tells a screenplay from those. */
export function importStoryboardText(
  given: string,
  durationSeconds: number,
  format: ImportFormat = 'auto',
): StoryboardImport {
  const text = given.replace(/^\ufeff/, '').replace(/\r\n?/g, '\n')
  const asScreenplay = { screenplay: text, shots: [], columns: [] }
  if (format === 'screenplay') return asScreenplay
  const lines = text.split('\n')
  const readCsv = () => parseStoryboardColumns(parseCsvRows(text), { durationSeconds })
  const mayBeCsv = format === 'auto' && lines[0]!.includes(',')
  const table =
    format === 'csv'
      ? readCsv()
      : (mayBeCsv && unlessBroken(readCsv)) || readMarkdownTables(lines, durationSeconds)
  if (table) return { ...table, screenplay: '' }
  if (format === 'csv') throw storyboardError('import')
  if (format === 'auto' && lines.some(isScreenplayLine)) return asScreenplay

  const descriptions = splitStoryboardList(lines)
  if (descriptions.length > storyboardShotLimit) throw storyboardError('shotLimit')
  const shots = descriptions.map(description => normalizeStoryboardShot({ description, durationSeconds }))
  return { screenplay: '', shots, columns: [] }
}

function unlessBroken(read: () => StoryboardTable | undefined) {
  try {
    return read()
  } catch (error) {
    if ((error as StatusError).code !== 'storyboard:import') throw error
  }
}

const HEADING = /^#{1,6}\s+((?:(场次?\s*\d|scene\b)|片段\s*\d|segment\b).*)/i

/** Shots lie in the scene and the segment of the headings above their table. */
function readMarkdownTables(lines: readonly string[], durationSeconds: number) {
  const tables: StoryboardTable[] = []
  const usual = { durationSeconds, scene: '', segment: '' }
  const isRow = (index: number) => lines[index]?.includes('|') ?? false
  const isRule = (index: number) =>
    isRow(index) && splitMarkdownTableRow(lines[index]!).every(cell => /^:?-{2,}:?$/.test(cell))
  for (let at = 0; at < lines.length; at++) {
    const [, title, scene] = HEADING.exec(lines[at]!.trim()) ?? []
    if (title) Object.assign(usual, scene ? { scene: title, segment: '' } : { segment: title })
    else if (isRow(at) && isRule(at + 1)) {
      const rows = [lines[at++]!]
      while (isRow(at + 1)) rows.push(lines[++at]!)
      const table = parseStoryboardColumns(rows.map(splitMarkdownTableRow), usual)
      if (table) tables.push(table)
    }
  }
  if (!tables.length) return
  const columns = [
    ...new Map(tables.flatMap(table => table.columns).map(column => [column.id, column])).values(),
  ]
  if (columns.length > storyboardColumnLimit) throw storyboardError('import')
  const shots = tables.flatMap(table => table.shots)
  validateStoryboardShots(shots, columns)
  return { shots, columns }
}

const isScreenplayLine = (line: string) =>
  /^(INT\.|EXT\.|INT\/EXT\.|内景|外景|第.{1,8}[集场])/i.test(line) ||
  /^[\p{L}\p{N}]{1,16}[:：][^:：]+$/u.test(line.trim())

const MARKER = /^\s*(?:[-*+]\s|\d+[.、)）]|第\s*\d+\s*[镜幕场][:：、]?|(?:分镜|镜头|shot)\s*\d+[:：、.]?)/i

/** A description for each item of a list, or else for each paragraph. */
function splitStoryboardList(lines: readonly string[]) {
  const isList = lines.some(line => MARKER.test(line))
  const items: string[][] = isList ? [] : [[]]
  for (const line of lines) {
    if (isList ? MARKER.test(line) : !line.trim()) items.push([])
    if (!line.trimStart().startsWith('#')) items.at(-1)?.push(cleanLine(line))
  }
  return items.map(item => item.filter(Boolean).join(' ')).filter(Boolean)
}

const cleanLine = (line: string) =>
  line
    .replace(MARKER, '')
    .replace(/^[#\s]+|[*_`>]/g, '')
    .trim()
