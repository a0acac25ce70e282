/*
 * Rebuilds a document in the typed-list form from the flat list of normalised records. Content
 * records are sorted into lists that are laid over the source's `worldInfo`, while lights and
 * runtime records become sections laid over its `sceneConfig`. The lists hold the same record
 * objects as the flat list, not copies, so a change to a record shows in both.
 */
import { isRecord } from '#contracts/json'
import {
  isFilledRecord,
  jsonCopy,
  overlay,
  recordOf,
  trimmed,
  without,
  withoutUndefined,
} from '#renderer/scene-engine/basics/values'
import { FRIENDLY_LIST_ORDER, FRIENDLY_LIST_SPECS } from './friendly-lists.ts'
import { normalizeIntroConfig } from './intro-config.ts'
import { isPrimitiveObjType, isRuntimeRecord, kindOf, modelFileTypeOf } from './record-kinds.ts'
import { resolveHelpersConfig, RUNTIME_SECTIONS } from './runtime-records.ts'
import type { CompatPayload, ObjectRecord, SceneDocument, StandardPayload } from './scene-document.ts'

// reversed, so that of two lists for one kind the first wins
const LIST_OF_KIND = new Map<unknown, string>([
  ...Object.values(FRIENDLY_LIST_SPECS)
    .flatMap(({ objType, listName }) => (objType ? [[objType, listName] as const] : []))
    .reverse(),
  ['box', 'meshList'],
])

/** Passes and box helpers are made after the content, from what it has built. */
export const isDeployedLater = (record: ObjectRecord) => ['pass', 'boxhelper'].includes(kindOf(record))

/** The normalised records sorted back into typed lists and sections, as domains and events read them. */
export function buildCompatPayload(source: SceneDocument, standard: StandardPayload): CompatPayload {
  // The source's `intro` is taken out before the overlay. An intro that fails normalising would
  // otherwise survive in its raw form, since an undefined section replaces nothing.
  const { version, name, canvasWidth, canvasHeight } = standard
  return withoutUndefined({
    version,
    name,
    halvixId: source.halvixId ?? standard.halvixId,
    friendlyMap: isRecord(source.friendlyMap) ? source.friendlyMap : undefined,
    canvasWidth,
    canvasHeight,
    worldInfo: overlay(source.worldInfo, typedLists(standard.objectList)),
    sceneConfig: overlay(without(source.sceneConfig, 'intro'), rebuiltSections(source, standard)),
  })
}

function typedLists(records: ObjectRecord[]) {
  const content = records.filter(record => !isRuntimeRecord(record) && !isDeployedLater(record))
  // Lists start out empty, so a reader finds an array even for a kind the scene doesn't use.
  const lists: Record<string, ObjectRecord[]> = Object.fromEntries(
    FRIENDLY_LIST_ORDER.filter(name => name !== 'passList').map(name => [name, []]),
  )
  for (const record of content) {
    // A kind without a list gives '' here and is skipped by the optional call. The record is still
    // found in `modelList` and `objectList`.
    lists[listNameOf(record)]?.push(record)
    // An OBJ model is listed twice, in `externalModelList` by its kind and in `objModelList` by
    // its file type.
    if (isObjModel(record)) lists.objModelList?.push(record)
  }
  // Both names point to one array, so adding to one adds to the other.
  return { ...lists, modelList: content, objectList: content }
}

function listNameOf(record: ObjectRecord) {
  // A domain record that carries box model data goes with the box models; without such fields it
  // goes to the domain list.
  if (record.objType === 'domain' && (record.geometry || record.boxModelList || record.businessInfo))
    return 'boxModelList'
  // So a box goes to `meshList`, a sphere to `sphereModelList` and a cylinder, which has no list
  // of its own, to `boxModelList`.
  return LIST_OF_KIND.get(record.objType) ?? (isPrimitiveObjType(record) ? 'boxModelList' : '')
}

function isObjModel(record: ObjectRecord) {
  if (record.objType !== 'externalModel') return false
  const type = modelFileTypeOf(record)
  // A known file type decides. Without one the path must end in .obj before any query or hash:
  // "a.obj?v=2" counts, "a.obj.zip" and "get?file=a.obj" don't.
  return type ? type === 'obj' : /^[^?#]*\.obj([?#]|$)/i.test(trimmed(record.modelPath))
}

function rebuiltSections(source: SceneDocument, { objectList, canvasWidth, canvasHeight }: StandardPayload) {
  const config = recordOf(source.sceneConfig)
  // `objType` and `jsonOrigin` describe a record in the flat list and are dropped from a section.
  // Where several records share a runtime kind, the last one becomes the section; lights keep them
  // all.
  const sectionsOf = (kind: string) =>
    objectList
      .filter(record => kindOf(record) === kind)
      .map(record => without(record, 'objType', 'jsonOrigin'))
  const lights = sectionsOf('light')
  return withoutUndefined({
    canvasWidth,
    canvasHeight,
    ...Object.fromEntries(RUNTIME_SECTIONS.map(name => [name, sectionsOf(name.toLowerCase()).at(-1)])),
    lights: lights.length > 0 ? lights : undefined,
    helpers: resolveHelpersConfig(config, recordOf(source.worldInfo)) ?? undefined,
    intro: normalizeIntroConfig(config.intro) ?? undefined,
    extensions: isFilledRecord(source.extensions) ? jsonCopy(source.extensions) : undefined,
  })
}
