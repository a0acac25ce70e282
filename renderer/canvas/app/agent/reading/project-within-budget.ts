import type { JsonRecord } from '#contracts/json'
import { jsonSizeWithin } from './json-size.ts'

/** Where a value was cut, and where reading can go on. */
export type ReadTruncation = {
  path: string[]
  reason:
    'pathBytesLimit' | 'budget' | 'text' | 'pathDepthLimit' | 'depth' | 'circular' | 'entries' | 'keyTooLong'
  total?: number
  nextOffset?: number
}

export type Portion = { textOffset: number; textLimit: number; valueOffset: number; valueLimit: number }

const BUDGET = 36_864
const MOST_PATH_BYTES = 2048
const MOST_VALUES = 256
/** Kept free beside a value's path, for the records of what is cut after it. */
const RESERVE = 1024
/** An escaped character, such as \u0001. */
const MOST_BYTES_OF_CHARACTER = 6

/** Copies as much of a value as fits one answer, however large or deep it is, and tells of every cut. */
export function projectWithinBudget(root: unknown, portion: Portion, basePath: string[] = []) {
  const truncated: ReadTruncation[] = []
  const walking = new Set<object>()
  let left = BUDGET
  let visited = 0

  function cut(path: string[], reason: ReadTruncation['reason'], more?: Partial<ReadTruncation>) {
    const record = { path, reason, ...more }
    truncated.push(record)
    left -= jsonSizeWithin(record) + 1
    return null
  }

  function copy(value: unknown, path: string[]): unknown {
    const pathSize = jsonSizeWithin(path, MOST_PATH_BYTES)
    if (pathSize > MOST_PATH_BYTES) return cut(path.slice(0, -1), 'pathBytesLimit')
    const reserve = pathSize + RESERVE
    if (left < reserve || ++visited > MOST_VALUES) return cut(path, 'budget')
    if (typeof value === 'string') return copyText(value, path, reserve)
    if (value === null || typeof value === 'number' || typeof value === 'boolean') {
      left -= 32
      return value
    }
    if (typeof value !== 'object') return null
    if (path.length >= 64) return cut(path, 'pathDepthLimit')
    if (walking.size >= 6) return cut(path, 'depth')
    if (walking.has(value)) return cut(path, 'circular')

    const start = walking.size ? 0 : portion.valueOffset
    const isFull = (index: number) =>
      index - start >= portion.valueLimit || left < reserve || visited >= MOST_VALUES
    walking.add(value)
    const copied = Array.isArray(value)
      ? copyList(value, path, start, isFull)
      : copyRecord(value, path, start, isFull)
    walking.delete(value)
    return copied
  }

  function copyText(text: string, path: string[], reserve: number) {
    const { textOffset, textLimit } = portion
    const room = Math.floor((left - reserve) / MOST_BYTES_OF_CHARACTER)
    const end = Math.min(text.length, textOffset + Math.min(textLimit, room))
    const slice = text.slice(textOffset, end)
    left -= jsonSizeWithin(slice)
    if (end < text.length) cut(path, 'text', { total: text.length, nextOffset: end })
    else if (textOffset > 0) cut(path, 'text', { total: text.length })
    return slice
  }

  function copyList(list: unknown[], path: string[], start: number, isFull: (index: number) => boolean) {
    const copied = []
    let index = start
    for (; index < list.length && !isFull(index); index++)
      copied.push(copy(list[index], [...path, String(index)]))
    if (index < list.length) cut(path, 'entries', { total: list.length, nextOffset: index })
    else if (start > 0) cut(path, 'entries', { total: list.length })
    return copied
  }

  function copyRecord(record: object, path: string[], start: number, isFull: (index: number) => boolean) {
    const copied: JsonRecord = Object.create(null)
    const names = Object.keys(record)
    let index = start
    for (; index < names.length && !isFull(index) && names[index]!.length <= 256; index++) {
      const name = names[index]!
      left -= jsonSizeWithin(name) + 2
      copied[name] = copy((record as JsonRecord)[name], [...path, name])
    }
    if (index >= names.length) {
      if (start > 0) cut(path, 'entries')
    } else if (isFull(index)) cut(path, 'entries', { nextOffset: index })
    else cut(path, 'keyTooLong', { nextOffset: index + 1 })
    return copied
  }

  return { value: copy(root, basePath), truncated }
}
