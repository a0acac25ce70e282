/*
 * Applies add, replace and remove operations in the style of JSON Patch to a plain object. Each
 * operation's path is checked against the allowed prefixes and split into segments, then
 * applyOperation walks down to the container of the last one and changes it there. Lists go
 * through changeList, since positions need shifting. The inner functions throw, and applyJsonPatch
 * turns that into an error result.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { isPrototypeKey } from '#renderer/scene-engine/basics/values'
import { isContainer, memberOf, unescapeSegment } from './json-pointer.ts'

type PatchResult = { ok: true } | { ok: false; error: string }

const RECORD_PREFIXES =
  '/position /rotation /scale /name /material /animations /animationMode /halvixId /visible'.split(' ')

/** Changes the document in place. The operations before one that fails stay applied. */
export function applyJsonPatch(
  document: unknown,
  operations: unknown,
  { allowedPathPrefixes }: { allowedPathPrefixes?: string[] } = {},
): PatchResult {
  if (!isRecord(document)) return { ok: false, error: 'doc must be a plain object' }
  if (!Array.isArray(operations)) return { ok: false, error: 'patch must be an array' }
  // Without a list from the caller, only the record fields above can be reached; an empty list
  // allows no path at all.
  const prefixes = Array.isArray(allowedPathPrefixes) ? allowedPathPrefixes : RECORD_PREFIXES
  try {
    for (const [index, operation] of operations.entries()) {
      if (!isRecord(operation) || typeof operation.op !== 'string' || typeof operation.path !== 'string')
        throw new Error(`invalid operation at index ${index}`)
      applyOperation(document, operation.op, segmentsOf(operation.path, prefixes), operation.value)
    }
    return { ok: true }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}

/** Dots in the first segment separate too: "/sceneConfig.camera.fov". */
function segmentsOf(written: string, prefixes: string[]) {
  // Only the first segment is split at dots: in "/material/a.b" the last name stays "a.b".
  const path = written.replace(/^\/[^/]*/, first => first.replaceAll('.', '/'))
  const segments = path.split('/').filter(Boolean).map(unescapeSegment)
  // Prefixes match whole segments: "/name" allows "/name" and "/name/x" but not "/names".
  const isAllowed =
    path.startsWith('/') && prefixes.some(prefix => path === prefix || path.startsWith(`${prefix}/`))
  if (!isAllowed || segments.some(isPrototypeKey)) throw new Error(`path not allowed: ${written}`)
  return segments
}

function applyOperation(document: JsonRecord, op: string, segments: string[], value: unknown) {
  if (op !== 'add' && op !== 'replace' && op !== 'remove') throw new Error(`unsupported op: ${op}`)
  // Taking the last segment off leaves just the way to its parent, which the loop below follows.
  const last = segments.pop()
  if (last === undefined)
    throw new Error(
      op === 'remove' ? 'cannot remove root' : 'cannot add/replace root document via patch here',
    )
  let parent: unknown = document
  for (const segment of segments) parent = step(parent, segment, op === 'add')
  if (Array.isArray(parent)) return changeList(parent, op, last, value)
  if (!isRecord(parent)) throw new Error('invalid parent')
  if (op === 'remove') delete parent[last]
  else parent[last] = value
}

function step(parent: unknown, segment: string, create: boolean) {
  // With add, a missing member, a null or a plain value on the way gives place to a new object;
  // replace and remove throw there instead.
  const member = memberOf(parent, segment)
  if (isContainer(member)) return member
  // a list would keep the name as a member that no copy carries
  if (!create || (Array.isArray(parent) && !isPosition(segment, parent.length)))
    throw new Error(`json-patch: path missing segment "${segment}"`)
  const made = {}
  Reflect.set(parent as object, segment, made)
  return made
}

function changeList(list: unknown[], op: 'add' | 'replace' | 'remove', last: string, value: unknown) {
  if (op === 'add' && last === '-') return void list.push(value)
  // In a list of three, add accepts positions 0 to 3, where 3 appends, while replace and remove
  // accept 0 to 2.
  if (!isPosition(last, list.length + (op === 'add' ? 1 : 0)))
    throw new Error(`json-patch: "${last}" is no position in the list`)
  if (op === 'remove') list.splice(Number(last), 1)
  else list.splice(Number(last), op === 'add' ? 0 : 1, value)
}

/**
 * Refuses signs, leading zeros and names: "-1", "01" and "length" are no positions.
 */
const isPosition = (segment: string, end: number) => /^(0|[1-9]\d*)$/.test(segment) && Number(segment) < end
