/*
 * Describes the typed lists in which a document may keep its records, and reads them. A table
 * gives the built-in lists, and a document's `friendlyMap` can change these or add others. The
 * resolved spec of a list says where to look for it and what its entries default to; reading it
 * and filling in the defaults are separate steps for the caller.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import {
  isFilledList,
  listOf,
  ownField,
  recordOf,
  safeEntries,
  trimmed,
} from '#renderer/scene-engine/basics/values'
import type { SceneDocument } from './scene-document.ts'

/** Where a typed list of the friendly form stands, and what its entries are. */
export type FriendlyListSpec = {
  listName: string
  /**
   * Which blocks are searched for the list. A value that `readFriendlyList` doesn't know is
   * treated as `worldInfo`.
   */
  scope: string
  family: string
  objType?: string
  /**
   * Whether entries may leave out their `objType`. Unless a `friendlyMap` entry says otherwise,
   * this holds for lists that have an `objType` of their own.
   */
  allowObjTypeOmit: boolean
  mixed: boolean
  preprocess?: string
  defaults: JsonRecord
}

const coalesced = { preprocess: 'coalesceBoxModelList' }
const mixed = { scope: 'topLevelOrWorldInfo', mixed: true }

/**
 * The order of the rows is the reading order, and other modules rely on it too. Fields in the last
 * column override those derived from the rest of the row.
 */
const BUILT_IN_LISTS: [name: string, family: string, objType?: string, rest?: Partial<FriendlyListSpec>][] = [
  ['boxModelList', 'primary', undefined, coalesced],
  ['sphereModelList', 'primary', 'sphere'],
  ['meshList', 'primary', undefined, coalesced],
  ['groupList', 'primary', 'group'],
  ['lineList', 'overlay', 'line'],
  ['infoPanelList', 'overlay', 'infoPanel'],
  ['css3dPanelList', 'overlay', 'css3dPanel'],
  ['heatList', 'effect', 'heatMap'],
  ['windList', 'effect', 'wind'],
  ['shaderSurfaceList', 'effect', 'shaderSurface'],
  ['planeList', 'overlay', 'plane'],
  ['shapePlaneList', 'overlay', 'shapePlane'],
  ['irregularPlaneList', 'overlay', 'irregularPlane'],
  ['bufferMeshList', 'overlay', 'bufferMesh'],
  ['particleList', 'effect', 'points'],
  ['spriteList', 'overlay', 'sprite'],
  ['tubeList', 'overlay', 'tube'],
  ['shapeExtrudeList', 'primary', 'shapeExtrude'],
  ['irregularGeometryList', 'primary', 'irregularGeometry'],
  ['instancedList', 'primary', 'instanced'],
  ['audioList', 'overlay', 'audio'],
  ['skinnedList', 'import', 'skinned'],
  ['externalModelList', 'import', 'externalModel'],
  ['objModelList', 'import', 'externalModel', { defaults: { modelFileType: 'obj' } }],
  ['passList', 'runtime', 'pass', { scope: 'worldInfoOrSceneConfig' }],
  ['domainModelList', 'domain', 'domain'],
  ['modelList', 'mixed', undefined, mixed],
  ['objectList', 'mixed', undefined, mixed],
]

export const FRIENDLY_LIST_ORDER = BUILT_IN_LISTS.map(([name]) => name)

/**
 * `customList` supplies the base, the row's columns come next and `rest` goes last, which is how a
 * row gets another scope or its own defaults.
 */
export const FRIENDLY_LIST_SPECS: Record<string, FriendlyListSpec> = Object.fromEntries(
  BUILT_IN_LISTS.map(([name, family, objType, rest]) => [
    name,
    { ...customList(name), family, objType, allowObjTypeOmit: Boolean(objType), ...rest },
  ]),
)

/** Every list of a document in reading order: the built-in ones, then those that its `friendlyMap` adds. */
export function listFriendlyListSpecs(document: SceneDocument) {
  // For a name in both maps the entry in `worldInfo` wins. The set drops repeated names but keeps
  // the first place, so a built-in list that is customised stays where it was in the order.
  const inWorld = recordOf(document.worldInfo).friendlyMap
  return [...new Set([...FRIENDLY_LIST_ORDER, ...customListNames(document)])].map(name =>
    resolveFriendlyListSpec(
      name,
      ownField(inWorld, name) ?? ownField(document.friendlyMap, name),
      ownField(FRIENDLY_LIST_SPECS, name) as FriendlyListSpec | undefined,
    ),
  )
}

export const resolveFriendlyListSpecMap = (document: SceneDocument) =>
  Object.fromEntries(listFriendlyListSpecs(document).map(spec => [spec.listName, spec]))

/**
 * Names can repeat, when both maps have one or when it is also built in, so callers remove
 * duplicates.
 */
export const customListNames = (document: SceneDocument) =>
  [document.friendlyMap, recordOf(document.worldInfo).friendlyMap].flatMap(safeEntries).map(([name]) => name)

/**
 * An entry is either a bare `objType` or a record of settings. For a new list, "tube" gives a spec
 * with the `worldInfo` scope, the family 'custom', `objType` "tube" and entries that may omit
 * their type.
 */
function resolveFriendlyListSpec(listName: string, entry: unknown, builtIn?: FriendlyListSpec) {
  // A new object, so the assignments below don't change the shared built-in spec.
  const spec = { ...customList(listName), ...builtIn }
  if (trimmed(entry)) return { ...spec, objType: trimmed(entry), allowObjTypeOmit: true }
  if (!isRecord(entry)) return spec
  for (const key of ['scope', 'family', 'preprocess', 'objType'] as const)
    if (trimmed(entry[key])) spec[key] = trimmed(entry[key])
  // Runs after the loop, as it depends on an `objType` that the entry may just have set. A flag in
  // the entry wins, even a false one.
  spec.allowObjTypeOmit = Boolean('allowObjTypeOmit' in entry ? entry.allowObjTypeOmit : spec.objType)
  if ('mixed' in entry) spec.mixed = Boolean(entry.mixed)
  // The entry's defaults win, and the built-in ones fill the gaps.
  if (isRecord(entry.defaults)) spec.defaults = mergeOverDefaults(entry.defaults, spec.defaults)
  return spec
}

export function readFriendlyList(document: SceneDocument, { listName, scope }: FriendlyListSpec) {
  const { worldInfo, sceneConfig } = document
  // The first holder with a filled list is used alone; lists of one name in two places are not
  // joined. An empty top-level list doesn't hide a filled one in `worldInfo`.
  const holders = new Map([
    ['topLevel', [document]],
    ['topLevelOrWorldInfo', [document, worldInfo]],
    ['worldInfoOrSceneConfig', [worldInfo, sceneConfig]],
  ]).get(scope) ?? [worldInfo]
  return listOf(holders.map(holder => ownField(holder, listName)).find(isFilledList))
}

/** The record's own values win, null and lists included; records merge at every level. */
export function mergeOverDefaults(record: JsonRecord, defaults: JsonRecord) {
  // With the record { a: { x: 1 } } and the defaults { a: { x: 0, y: 2 }, b: 3 } the result is {
  // a: { x: 1, y: 2 }, b: 3 }. Neither argument is changed.
  const merged = { ...record }
  for (const [key, fallback] of safeEntries(defaults)) {
    const own = ownField(record, key)
    // The fallback is put in without copying, so records filled from the same defaults share its
    // nested objects.
    if (own === undefined) merged[key] = fallback
    else if (isRecord(own) && isRecord(fallback)) merged[key] = mergeOverDefaults(own, fallback)
  }
  return merged
}

/**
 * Returns a new object with new `defaults` at each call, so specs built on it don't share state.
 */
function customList(listName: string): FriendlyListSpec {
  return {
    listName,
    scope: 'worldInfo',
    family: 'custom',
    allowObjTypeOmit: false,
    mixed: false,
    defaults: {},
  }
}
