/*
 * Gives records the `halvixId` by which they are found later. A whole document is handled in two
 * passes: the first walks its lists, collecting the ids in use and the records without one, and
 * the second hands out new ids. Records are changed in place and returned, so references held
 * elsewhere see the ids.
 */
import { isRecord } from '#contracts/json'
import { ownField, recordOf, trimmed } from '#renderer/scene-engine/basics/values'
import { customListNames } from './friendly-lists.ts'
import { kindOf } from './record-kinds.ts'
import type { ObjectRecord } from './scene-document.ts'

const WALKED_LISTS = `objectList modelList boxModelList sphereModelList groupList lineList heatList windList
  shaderSurfaceList planeList particleList spriteList tubeList instancedList skinnedList infoPanelList css3dPanelList
  objModelList externalModelList`.split(/\s+/)

/**
 * Followed inside each visited record at any depth, so parts of a part get ids too.
 */
const NESTED_LISTS = ['subScene', 'joins', 'inters', 'holes', 'css3dPanelList']

/**
 * An empty string means no id, also for values that aren't records.
 */
export const idOf = (record: unknown) => (isRecord(record) ? trimmed(record.halvixId) : '')

/**
 * `randomUUID` is missing in some environments, such as pages without a secure context; time and a
 * random part serve there.
 */
const generateHalvixId = (): string =>
  globalThis.crypto?.randomUUID?.() ??
  `hv_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 11)}`

export function ensureHalvixId<T>(record: T) {
  if (isRecord(record) && !idOf(record)) Object.assign(record, { halvixId: generateHalvixId() })
  return record
}

/** Gives an id to every record of the document that has none, in place. No id is ever changed. */
export function ensureDocumentHalvixIds<T>(document: T) {
  if (!isRecord(document)) return document
  const world = recordOf(document.worldInfo)
  // For each name the first array counts, the document's before that of `worldInfo`. A value that
  // isn't an array doesn't hide one in the second place.
  const lists = [...new Set([...WALKED_LISTS, ...customListNames(document)])].map(name =>
    [document, world].map(holder => ownField(holder, name)).find(Array.isArray),
  )
  // Ids are handed out after the whole walk, because a new one must also differ from ids that
  // stand later in the document.
  const used = new Set<unknown>()
  const nameless: ObjectRecord[] = []
  visit([lists, world.domainModelList])
  for (const record of nameless) {
    do record.halvixId = generateHalvixId()
    while (used.has(record.halvixId))
    used.add(record.halvixId)
  }
  return document

  function visit(value: unknown): void {
    if (Array.isArray(value)) return value.forEach(visit)
    if (!isRecord(value)) return
    const hasId = typeof value.halvixId === 'string' && value.halvixId !== ''
    if (hasId) used.add(value.halvixId)
    // A wrapper with a domain, a handler and a payload gets no id itself; its payload and items
    // are walked in its place.
    if (value.domain && value.handler && isRecord(value.payload)) return visit([value.payload, value.items])
    // a pass names its targets by ids, and has none itself
    if (!hasId && looksLikeRecord(value) && kindOf(value) !== 'pass') nameless.push(value)
    for (const key of NESTED_LISTS) visit(value[key])
  }
}

/**
 * Keeps ids away from plain data met on the walk, such as the contours of a hole. A type name, a
 * geometry or a list of parts is enough to count as a record.
 */
function looksLikeRecord({ objType, geometry, boxModelList, subGroup }: ObjectRecord) {
  return typeof objType === 'string' || isRecord(geometry) || [boxModelList, subGroup].some(Array.isArray)
}
