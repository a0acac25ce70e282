// i18n-ignore-file: these are words that files have
import type { StatusError } from '#contracts/errors'
import { documentText } from '#creative-core/document-text'
import { rangeReader, shotLengths, timeCellReader } from './shot-times.ts'
import { storyboardColumnLimit, storyboardShotLimit } from './storyboard-document.ts'
import { storyboardError } from './storyboard-errors.ts'
import { normalizeStoryboardShot, validateStoryboardShots } from './storyboard-shots.ts'
import { parseStoryboardColumns, SHOT_NUMBER, type StoryboardTable } from './storyboard-table.ts'
import { parseCsvRows, splitMarkdownTableRow, type Comma } from './table-rows.ts'

/** "shots": tables or a list, never CSV and never a screenplay. */
export const importFormats = ['auto', 'csv', 'shots', 'screenplay'] as const
export type ImportFormat = (typeof importFormats)[number]

/** It has either a screenplay or shots. */
export type StoryboardImport = StoryboardTable & { screenplay: string }

/** Makes shots of CSV, cells of a spreadsheet, markdown tables, a list, lines or paragraphs, and knows a screenplay. */
export function importStoryboardText(
  given: string,
  durationSeconds: number,
  format: ImportFormat = 'auto',
): StoryboardImport {
  const text = given.replace(/^\ufeff/, '').replace(/\r\n?/g, '\n')
  const asScreenplay = () => ({ screenplay: documentText(text), shots: [], columns: [] })
  if (format === 'screenplay') return asScreenplay()
  const [header = ''] = text.split('\n', 1)
  const readRows = (comma: Comma) => {
    const rows = parseCsvRows(text, comma)
    // prose has commas too, and may begin with a word that heads a column
    const isTable = format === 'csv' || 2 * rows.filter(cells => cells.length > 1).length > rows.length
    return isTable ? parseStoryboardColumns(rows, { durationSeconds }) : undefined
  }
  /** By the first of the signs that makes a table of it. */
  function readTable() {
    for (const comma of ['\t', ';', ','] as const) {
      const table = header.includes(comma) && readRows(comma)
      if (table) return table
    }
  }
  const lines = documentText(text).split('\n')
  const table =
    format === 'csv'
      ? (readTable() ?? readRows(','))
      : (format === 'auto' && unlessBroken(readTable)) || readMarkdownTables(lines, durationSeconds)
  if (table && !table.shots.length && !table.columns.length) throw storyboardError('import')
  if (table) return { ...table, screenplay: '' }
  if (format === 'csv') throw storyboardError('import')
  if (format === 'auto' && isScreenplay(lines)) return asScreenplay()

  const found = readCells(text, lines) ?? timedShots(splitStoryboardList(lines))
  if (found.length > storyboardShotLimit) throw storyboardError('shotLimit')
  // a board without shots would be no success
  if (!found.length && format === 'auto' && text.trim()) return asScreenplay()
  const shots = found.map(shot => normalizeStoryboardShot({ durationSeconds, ...shot }))
  return { screenplay: '', shots, columns: [] }
}

function unlessBroken<Result>(read: () => Result) {
  try {
    return read()
  } catch (error) {
    if ((error as StatusError).code !== 'storyboard:import') throw error
  }
}

/** Cells whose headings are missing or unknown: each row is a shot, less its number, and has a length if one is told. */
function readCells(text: string, lines: readonly string[]) {
  const written = lines.filter(line => line.trim())
  if (!written.length) return
  const rows = written.every(line => line.includes('\t'))
    ? unlessBroken(() => parseCsvRows(text, '\t'))
    : readUnknownTables(written)
  if (!rows) return
  const isTime = timeCellReader()
  const shots = rows
    .map(cells => cells.map(cell => cell.trim()).filter(Boolean))
    .filter(cells => cells.length)
    .map(([first = '', ...others]) => {
      const cells = others.length && SHOT_NUMBER.test(first) ? others : [first, ...others]
      const time = cells.findLastIndex(isTime)
      const words = cells.filter((_, index) => index !== time || cells.length === 1)
      return { description: words.join(' · '), time: cells[time] ?? '' }
    })
  const [header, ...others] = shots
  if (others.length && !header!.time && others.every(({ time }) => time)) shots.shift()
  const lengths = shotLengths(shots.map(({ time }) => time))
  return shots.map(({ description }, index) => withLength(description, lengths[index]))
}

const withLength = (description: string, durationSeconds?: number) => ({
  description,
  ...(durationSeconds && { durationSeconds }),
})

/** The rows of tables that make up most of a text. */
function readUnknownTables(written: readonly string[]) {
  const rows = written.filter(line => line.trimStart().startsWith('|')).map(splitMarkdownTableRow)
  if (2 * rows.length > written.length) return rows.filter((row, at) => !isRule(row) && !isRule(rows[at + 1]))
}

const isRule = (cells: readonly string[] = []) =>
  cells.length > 0 && cells.every(cell => /^:?-{2,}:?$/.test(cell))

const HEADING = /^#{1,6}\s+((?:(场次?\s*\d|scene\b)|片段\s*\d|segment\b).*)/i

/** Shots lie in the scene and the segment of the headings above their table. */
function readMarkdownTables(lines: readonly string[], durationSeconds: number) {
  const tables: StoryboardTable[] = []
  const usual = { durationSeconds, scene: '', segment: '' }
  const isRow = (index: number) => lines[index]?.includes('|') ?? false
  for (let at = 0; at < lines.length; at++) {
    const [, title, scene] = HEADING.exec(lines[at]!.trim()) ?? []
    if (title) Object.assign(usual, scene ? { scene: title, segment: '' } : { segment: title })
    else if (isRow(at) && isRow(at + 1) && isRule(splitMarkdownTableRow(lines[at + 1]!))) {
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

/** A scene's heading, also with its number before it, and as "客厅 日 内". */
const SCENE =
  /^[\s#*_]*(\d+[a-z]?\s+)?((INT|EXT|INT\/EXT|I\/E)[. ]|(INTERIOR|EXTERIOR)\.|内景|外景|第.{1,8}[集场])|\s[日夜晨昏][\s/]*[内外]\s*$/i
/** Times such as 0:05 aren't people. */
const SPEECH = /^\s*(?!\d+[s秒]?[:：])[\p{L}\p{N}]{1,16}[:：][^:：]+$/u
/** Before a colon, these say how a shot is framed, and nobody speaks. */
const FRAMING =
  /^\s*((wide|medium|mid|close|closeup|tight|full|long|master|establishing|insert|detail|aerial|drone|overhead|pov|cut|shot|ws|ms|cu|ecu|mcu|ls|els|ots)\d*|[大中]?[远全中近][景]|中[远近全]景|大?特写|空镜|航拍|俯拍|仰拍|镜头\d*)\s*[:：]/i

/** Scenes decide; speech only where there is little else. */
function isScreenplay(lines: readonly string[]) {
  const written = lines.filter(line => line.trim())
  const rangeIn = rangeReader()
  const speech = written.filter(line => !rangeIn(line) && SPEECH.test(line) && !FRAMING.test(line))
  return written.some(line => SCENE.test(line)) || 2 * speech.length > written.length
}

const MARKER =
  /^\s*(?:[-*+–•·●▪◦]\s|\d+[.、)）](?!\d)|第\s*\d+\s*[镜幕场][:：、]?|(?:分镜|镜头|shot)\s*\d+(?:[a-z]\b)?[:：、.]?)/i

/** A description for each item of a list; else for each paragraph, or for each line where there is only one. */
function splitStoryboardList(lines: readonly string[]) {
  const isList = lines.some(line => MARKER.test(line))
  const isBreak = (line: string) => !line.trim()
  const words = lines.filter(line => !line.trimStart().startsWith('#'))
  const isOneParagraph = !words.join('\n').trim().split('\n').some(isBreak)
  const begins = isList ? (line: string) => MARKER.test(line) : isOneParagraph ? () => true : isBreak
  const items: string[][] = isList ? [] : [[]]
  for (const line of lines) {
    if (begins(line)) items.push([])
    if (!line.trimStart().startsWith('#')) items.at(-1)?.push(cleanLine(line))
  }
  return items.map(item => item.filter(Boolean).join(' ')).filter(Boolean)
}

/** What begins with a time of the film says how long the shot is. */
function timedShots(texts: readonly string[]) {
  const rangeIn = rangeReader()
  return texts.map(text => {
    const range = rangeIn(text)
    const description = text.slice(range?.size)
    return description ? withLength(description, range?.seconds) : { description: text }
  })
}

/** Signs of markdown go; "c > d" and "hero_v2" are words. */
const cleanLine = (line: string) =>
  line
    .replace(MARKER, '')
    .replace(/^[#>\s]+|[*`]|(?<![a-z\d])_|_(?![a-z\d])/gi, '')
    .trim()
