// i18n-ignore-file: these are words that files have
import { isRecord } from '#contracts/json'
import {
  storyboardAssetKinds,
  storyboardColumnLimit,
  storyboardColumnTypes,
  storyboardFields,
  storyboardTextLimit,
  type StoryboardColumn,
  type StoryboardField,
  type StoryboardReference,
  type StoryboardShot,
} from './storyboard-document.ts'
import { shotLengths, timeCellReader } from './shot-times.ts'
import { storyboardError } from './storyboard-errors.ts'
import { normalizeStoryboardShot, validateStoryboardShots } from './storyboard-shots.ts'
import { writeCsvRows, writeMarkdownTable } from './table-rows.ts'

export type StoryboardTable = { shots: StoryboardShot[]; columns: StoryboardColumn[] }
export type ExportFormat = 'csv' | 'markdown'

type TableField = StoryboardField | 'references'

const CUSTOM = 'custom:'
export const SHOT_NUMBER = /^(?:shot|镜头?|#)?\s*\d+[a-z]?[.、)）]?$/i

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

const aliases: Record<TableField, string> = {
  durationSeconds: '时长,秒数,镜头时长,持续时间,duration,seconds,length',
  scene: '场,场次,场景',
  segment: '片段,段落',
  description:
    '画面,画面描述,画面内容,画面说明,镜头描述,镜头内容,场景描述,描述,内容,视觉,画面与动作,visual,action',
  dialogue: '台词,旁白,对白,对话,台词旁白,台词音效,对白声音,voiceover,script',
  speaker: '说话人,角色',
  shotSize: '景别,framing,scale',
  camera: '机位,机位构图,构图,角度,拍摄角度,机位与运镜,机位运镜,angle,camera angle,composition',
  movement: '运镜,镜头运动,机位运动,运动,camera movement,camera move',
  lens: '焦段与光圈,焦段,光圈,镜头参数,焦距,focal length,aperture',
  sound: '音效,音乐,配乐,声音,声音设计,audio,sfx',
  imagePrompt: '分镜图提示词,生图提示词,图像提示词,首帧提示词,图片提示词,keyframe prompt',
  videoPrompt: '视频提示词,动态提示词,motion prompt,prompt',
  assets: '资产,素材,资产ID,资产标记,出场资产,引用,asset ids',
  references: '镜头参考',
}
const UNIT = /[(（]\s*(s|secs?|seconds|m+:ss|秒)\s*[)）]/
const normalizeHeaderKey = (text: string) =>
  text
    .toLowerCase()
    .replace(UNIT, '')
    .replace(/[^\p{L}\p{N}]/gu, '')
const storyboardHeaderAliases = new Map(
  Object.entries(aliases).flatMap(([field, names]) =>
    [field, ...names.split(',')].map(name => [normalizeHeaderKey(name), field as TableField]),
  ),
)

/** The shots in a table's rows, each beginning as `usual`; nothing where its header names no field of a shot. */
export function parseStoryboardColumns(
  [header = [], ...rows]: readonly string[][],
  usual: Partial<StoryboardShot>,
): StoryboardTable | undefined {
  const fields = header.map(cell => storyboardHeaderAliases.get(normalizeHeaderKey(cell)))
  if (!fields.some(Boolean)) return
  const own = header.map(parseCustomColumnHeader)
  const columns = own.filter(column => column !== undefined)
  if (columns.length > storyboardColumnLimit || new Set(columns.map(({ id }) => id)).size < columns.length)
    throw storyboardError('import')

  const written = rows.filter(cells => cells.some(Boolean))
  const cellsAt = (index: number) => written.map(cells => cells[index] ?? '')
  const isUnknown = (_: unknown, index: number) => index < header.length && !fields[index] && !own[index]
  if (!fields.includes('durationSeconds')) {
    const times = header.findIndex((cell, index) => isUnknown(cell, index) && holdsTimes(cellsAt(index)))
    if (times >= 0) fields[times] = 'durationSeconds'
  }
  const lengths = fields.map((field, index) =>
    field === 'durationSeconds' ? shotLengths(cellsAt(index)) : [],
  )

  const shots = written.map((cells, row) => {
    const shot = { ...usual }
    const custom: [string, string | number][] = []
    cells.forEach((cell, index) => {
      const [column, field] = [own[index], fields[index]]
      if (cell && column) custom.push([column.id, column.type === 'number' ? Number(cell) : cell])
      else if (field === 'durationSeconds') shot[field] = lengths[index]![row] ?? shot[field]
      else if (cell && field) readCell(shot, field, cell)
    })
    if (!fields.includes('description')) shot.description = wordsIn(cells.filter(isUnknown))
    return normalizeStoryboardShot({ ...shot, custom: Object.fromEntries(custom) })
  })
  validateStoryboardShots(shots, columns)
  return { shots, columns }
}

/** A film's times need no heading. Bare numbers are something else. */
function holdsTimes(cells: readonly string[]) {
  const isTime = timeCellReader()
  const written = cells.filter(Boolean)
  return written.length > 0 && written.every(cell => /[^\d.,\s]/.test(cell) && isTime(cell))
}

/** What a table without a column for it tells of a shot; its number is no part of that. */
function wordsIn(cells: readonly string[]) {
  const words = cells.map(cell => cell.trim()).filter(Boolean)
  return words.slice(Number(SHOT_NUMBER.test(words[0] ?? ''))).join(' · ')
}

function readCell(
  shot: Partial<StoryboardShot>,
  field: Exclude<TableField, 'durationSeconds'>,
  cell: string,
) {
  if (field === 'references')
    shot[field] = cell.startsWith('[') ? parsed(() => cell, isReferenceList) : shot[field]
  else if (field === 'camera' || field === 'lens')
    shot[field] = shot[field] ? `${shot[field]} · ${cell}` : cell
  else shot[field] = cell
}

const parseCustomColumnHeader = (cell: string) =>
  cell.startsWith(CUSTOM) ? parsed(() => decodeURIComponent(cell.slice(CUSTOM.length)), isColumn) : undefined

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
