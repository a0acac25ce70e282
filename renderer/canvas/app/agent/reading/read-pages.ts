import { failure } from '#contracts/errors'
import { parseJson } from '#contracts/json'
import { sha256 } from '#contracts/sha256'
import { jsonSizeWithin } from './json-size.ts'

/** In bytes of JSON text; `scan` in nodes or edges that one call looks at. */
export const canvasReadLimits = { answer: 64 * 1024, page: 52 * 1024, scan: 2000 }

/** What must be the same for a cursor to go on where it ended. */
export type CursorKey = {
  reader: string
  canvasId: string
  revision: string | number
  query: string
  tool: string
}

export const writeCursor = ({ reader, canvasId, revision, query, tool }: CursorKey, offset: number) =>
  JSON.stringify([reader, canvasId, revision, query, offset, tool])

/** Where a page begins. Models make up cursors such as "0" or "null": those begin at the start. */
export function readCursor(cursor: string | undefined, key: CursorKey) {
  const fields = parseJson(cursor ?? '')
  if (!Array.isArray(fields) || fields.length !== 6) return 0
  const offset: number = fields[4]
  if (!Number.isSafeInteger(offset) || offset < 0 || JSON.stringify(fields) !== writeCursor(key, offset))
    throw failure('画布结构或查询参数已变化，分页游标失效，请重新查询', 409)
  return offset
}

export const queryDigest = (query: unknown) => sha256(JSON.stringify(query))

export type Page<Item> = { items: Item[]; scanned: number; next?: number }

/**
 * Takes items from a list until the page is full. `pick` gives the item of an element, or nothing to pass it over;
 * `next` is absent at the list's end.
 */
export function takePage<Element, Item>(
  list: readonly Element[],
  { offset, limit = Infinity }: { offset: number; limit?: number },
  pick: (element: Element) => Item | undefined,
): Page<Item> {
  const items: Item[] = []
  const end = Math.min(list.length, offset + canvasReadLimits.scan)
  let room = canvasReadLimits.page
  let index = offset
  for (; index < end && items.length < limit; index++) {
    const item = pick(list[index]!)
    if (item === undefined) continue
    room -= jsonSizeWithin(item, room) + 1
    if (room < 0 && items.length) break
    if (room < 0)
      throw failure(
        '单项结果超过读取预算，请缩小 fields、dataKeys、names 或 textLimit；函数参数定义不会截断',
        413,
      )
    items.push(item)
  }
  return { items, scanned: index - offset, next: index < list.length ? index : undefined }
}
