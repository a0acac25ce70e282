import { isRecord } from '#contracts/json'
import {
  storyboardAssetKinds,
  storyboardColumnTypes,
  storyboardFields,
  storyboardTextLimit,
  type StoryboardColumn,
  type StoryboardReference,
  type StoryboardShot,
} from './storyboard-document.ts'
import { storyboardError } from './storyboard-errors.ts'
import { writeCsvRows, writeMarkdownTable } from './table-rows.ts'

export type StoryboardTable = { shots: StoryboardShot[]; columns: StoryboardColumn[] }
export type ExportFormat = 'csv' | 'markdown'

const CUSTOM = 'custom:'

/** An import reads all of it back, but for the ids of the shots. */
export function exportStoryboardTable({ shots, columns }: StoryboardTable, format: ExportFormat) {
  const own = columns.map(column => CUSTOM + encodeURIComponent(JSON.stringify(column)))
  const rows = shots.map((shot, index) =>
    [
      index + 1,
      ...storyboardFields.map(field => shot[field]),
      JSON.stringify(shot.references),
      ...columns.map(({ id }) => shot.custom[id] ?? ''),
    ].map(String),
  )
  const write = format === 'csv' ? writeCsvRows : writeMarkdownTable
  return write([['#', ...storyboardFields, 'references', ...own], ...rows])
}

/** The column that an export has written into a heading. */
export const exportedColumn = (heading: string) =>
  heading.startsWith(CUSTOM)
    ? parsed(() => decodeURIComponent(heading.slice(CUSTOM.length)), isColumn)
    : undefined

export const exportedReferences = (cell: string) => parsed(() => cell, isReferenceList)

function parsed<Value>(json: () => string, isValid: (value: unknown) => value is Value) {
  try {
    const value: unknown = JSON.parse(json())
    if (isValid(value)) return value
  } catch {
    // fails as what isn't valid does
  }
  throw storyboardError('import')
}

const isText = (value: unknown) => typeof value === 'string'

const isColumn = (value: unknown): value is StoryboardColumn =>
  isRecord(value) &&
  isText(value.id) &&
  value.id !== '' &&
  isText(value.label) &&
  value.label.length <= storyboardTextLimit &&
  storyboardColumnTypes.some(type => type === value.type) &&
  Array.isArray(value.options) &&
  value.options.every(isText)

const isReferenceList = (value: unknown): value is StoryboardReference[] =>
  Array.isArray(value) &&
  value.every(
    item =>
      isRecord(item) &&
      isText(item.nodeId) &&
      isText(item.handle ?? '') &&
      storyboardAssetKinds.some(role => role === item.role),
  )
