/*
 * Reads and writes single values deep inside a record by dotted path or JSON Pointer. A dotted
 * path becomes a pointer, the pointer becomes unescaped segments, and both directions descend with
 * memberOf. Reading gives undefined where the path leads nowhere; writing changes the value in
 * place and throws where it can't go on.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { isPrototypeKey, trimmed } from '#renderer/scene-engine/basics/values'

type Container = JsonRecord | unknown[]

export const isContainer = (value: unknown): value is Container => typeof value === 'object' && value !== null

/**
 * The tilde has to go first. Otherwise "a/b" would become "a~1b" and then "a~01b", which reads
 * back as "a~1b".
 */
const escapeSegment = (segment: string) => segment.replaceAll('~', '~0').replaceAll('/', '~1')
/**
 * The reverse order of escaping: "~01" must end as "~1", but with "~0" replaced first it would go
 * on to become "/".
 */
export const unescapeSegment = (segment: string) => segment.replaceAll('~1', '/').replaceAll('~0', '~')

/** An empty pointer means the whole value. */
export function parseJsonPointer(pointer: unknown) {
  const path = trimmed(pointer).replace(/^\//, '')
  return path ? path.split('/').map(unescapeSegment) : []
}

/** "material.color" becomes "/material/color"; a pointer stays as it is. */
export function pathToJsonPointer(path: unknown) {
  const text = trimmed(path)
  if (!text || text.startsWith('/')) return text
  // Empty parts drop out, so "a..b" gives "/a/b", and a slash inside a part is escaped: "a/b.c"
  // gives "/a~1b/c".
  return text
    .split('.')
    .filter(Boolean)
    .map(segment => `/${escapeSegment(segment)}`)
    .join('')
}

/**
 * Needs no check on the way, since memberOf answers undefined for anything that is neither a
 * record nor a list.
 */
const readJsonPointer = (value: unknown, pointer: unknown) =>
  parseJsonPointer(pointer).reduce<unknown>(memberOf, value)

function writeJsonPointer(
  value: unknown,
  pointer: string,
  newValue: unknown,
  { createMissing = false } = {},
) {
  const segments = parseJsonPointer(pointer)
  const last = segments.pop()
  if (last === undefined) throw new Error('Invalid JSON Pointer for set (empty).')
  // Checked before the walk, so a refused path leaves no newly made objects behind.
  const refused = [...segments, last].find(isPrototypeKey)
  if (refused) throw new Error(`Cannot set JSON Pointer "${pointer}": "${refused}" is not allowed.`)
  let parent = value
  for (const segment of segments) {
    let member = memberOf(parent, segment)
    // Null counts as missing and may be replaced by a new object; a number or text in the way is
    // refused below, even with createMissing.
    if (member == null) {
      if (!createMissing || !isContainer(parent))
        throw new Error(`JSON Pointer segment "${segment}" missing on path "${pointer}".`)
      member = {}
      Reflect.set(parent, segment, member)
    }
    if (!isContainer(member))
      throw new Error(`Cannot set JSON Pointer "${pointer}": "${segment}" is not an object.`)
    parent = member
  }
  // Matters for a path of one segment, where the loop never ran and the given value itself is
  // still unchecked.
  if (!isContainer(parent)) throw new Error(`Cannot set JSON Pointer "${pointer}": parent is not an object.`)
  Reflect.set(parent, last, newValue)
}

export const getRecordPathValue = (record: unknown, path: unknown) =>
  readJsonPointer(record, pathToJsonPointer(path))

export const setRecordPathValue = (
  record: unknown,
  path: unknown,
  value: unknown,
  options?: { createMissing?: boolean },
) => writeJsonPointer(record, pathToJsonPointer(path), value, options)

/** Only what the document itself holds. */
export const memberOf = (value: unknown, segment: string) =>
  (isRecord(value) || Array.isArray(value)) && Object.hasOwn(value, segment) && !isPrototypeKey(segment)
    ? (Reflect.get(value, segment) as unknown)
    : undefined
