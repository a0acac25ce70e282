/*
 * Turns a scene document of either form, a single list of records or typed lists under worldInfo,
 * into one NormalizedScene. The input is copied, read by readStandardForm or readFriendlyForm into
 * a flat standard payload, and then nested by normalizeSubSceneLayout. The compat payload is built
 * from that result, and the settings of camera, controls, renderer and the rest are picked back
 * out of the record list. The readers change the copied source in place, and later steps rely on
 * those changes, so their order matters.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import {
  isFilledList,
  jsonCopy,
  numeric,
  recordOf,
  recordsOf,
  trimmed,
  without,
  withoutUndefined,
} from '#renderer/scene-engine/basics/values'
import { coalesceBoxModelList } from './coalesce.ts'
import { buildCompatPayload } from './compat-payload.ts'
import { extractDefaultModelTemplate } from './default-model.ts'
import {
  listFriendlyListSpecs,
  mergeOverDefaults,
  readFriendlyList,
  resolveFriendlyListSpecMap,
  type FriendlyListSpec,
} from './friendly-lists.ts'
import { ensureDocumentHalvixIds } from './identities.ts'
import { normalizeObjectRecord } from './normalize-record.ts'
import { isRuntimeRecord, kindOf } from './record-kinds.ts'
import {
  liftOlderSections,
  resolveExplicitLights,
  resolveHelpersConfig,
  RUNTIME_SECTIONS,
  runtimeRecordKey,
  runtimeRecordsOf,
  tagJsonOrigin,
} from './runtime-records.ts'
import type { NormalizedScene, ObjectRecord, SceneDocument, StandardPayload } from './scene-document.ts'
import { normalizeSubSceneLayout, recordsOfBlock, type SubScenePolicy } from './sub-scenes.ts'

/** Reads a document of any form. The caller's document is never changed. */
export function normalizeScenePayload(
  document: unknown,
  options: { subSceneNormalizePolicy?: SubScenePolicy } = {},
): NormalizedScene {
  const source = recordOf(jsonCopy(document))
  const { template, standard } = isStandardForm(source) ? readStandardForm(source) : readFriendlyForm(source)
  // The standard payload carries only head fields and objectList, so the blocks of subSceneList
  // are passed separately. Their objects need the same normalizing and ids as the main list before
  // they are attached.
  const payload = normalizeSubSceneLayout(standard, {
    policy: options.subSceneNormalizePolicy,
    subSceneList: recordsOf(source.subSceneList).map(block => ({
      parentHalvixId: block.parentHalvixId,
      objects: withIds(normalizeAll(recordsOfBlock(block))),
    })),
  }).payload as StandardPayload
  const compatPayload = buildCompatPayload(source, payload)
  const { worldInfo, sceneConfig } = compatPayload
  // Kinds are asked for in lower case, as kindOf returns them: a renderLoop record is found as
  // renderloop.
  const sectionsOf = (kind: string) =>
    payload.objectList.filter(record => kindOf(record) === kind).map(record => without(record, 'objType'))
  // The last record of a kind wins, which is how a section of sceneConfig beats a list record:
  // readStandardForm puts the section's records at the end.
  const section = (kind: string) => sectionsOf(kind).at(-1) ?? {}
  const lightRecords = sectionsOf('light')
  // An empty lights list leaves no records behind, just like a missing one. Falling back to the
  // sections lets lightsMeta tell the two apart.
  const { lights, ...lightFacts } =
    lightRecords.length > 0
      ? resolveExplicitLights({ lights: lightRecords }, {})
      : resolveExplicitLights(sceneConfig, worldInfo)
  return {
    sourcePayload: source,
    payload,
    compatPayload,
    defaultModelTemplate: template,
    friendlyMap: resolveFriendlyListSpecMap(source),
    worldInfo,
    sceneConfig,
    sceneHints: section('scene'),
    cameraConfig: section('camera'),
    controlsConfig: section('controls'),
    rendererConfig: section('renderer'),
    renderLoopConfig: section('renderloop'),
    lightsConfig: lights,
    ...lightFacts,
    helpersConfig: resolveHelpersConfig(sceneConfig, worldInfo),
    objectList: payload.objectList,
    assetLibrary: source.assetLibrary ?? worldInfo.assetLibrary,
    nativeSceneEntry: nativeSceneEntryOf(worldInfo),
    canvasWidth: numeric(sceneConfig.canvasWidth),
    canvasHeight: numeric(sceneConfig.canvasHeight),
  }
}

/**
 * A section counts by its key alone, whatever its value, but lights count only when the list is
 * filled.
 */
export const hasRuntimeSections = (config: unknown) =>
  isRecord(config) && (RUNTIME_SECTIONS.some(name => name in config) || isFilledList(config.lights))

/**
 * The checks run from the surest sign to the weakest. A filled objectList settles it, then a
 * worldInfo record means the friendly form. An empty objectList counts only when none of the four
 * other keys is present: { objectList: [] } is standard, while { sceneConfig: { lights: [] } } is
 * friendly.
 */
function isStandardForm(document: SceneDocument) {
  if (isFilledList(document.objectList)) return true
  if (isRecord(document.worldInfo)) return false
  const alone = !['sceneConfig', 'worldInfo', 'friendlyMap', 'modelList'].some(key => key in document)
  return (Array.isArray(document.objectList) && alone) || hasRuntimeSections(document.sceneConfig)
}

function readStandardForm(source: SceneDocument) {
  const config = recordOf(source.sceneConfig)
  const fromConfig = runtimeRecordsOf(config, config.lights).map(record => tagJsonOrigin(record, 'config'))
  const configKeys = new Set(fromConfig.map(runtimeRecordKey).filter(Boolean))
  // before ids are given out, which would make every record a different one
  const repeated = new Set(
    recordsOf(source.objectList).filter(entry => configKeys.has(runtimeRecordKey(entry))),
  )
  const { template, payload } = extractDefaultModelTemplate(ensureDocumentHalvixIds(source))
  // Repeats are recognised by object identity, so the two calls above must hand on the same entry
  // objects; copies would slip through this filter.
  const records = normalizeAll(recordsOf(payload.objectList).filter(entry => !repeated.has(entry)))
  // Records of the sections go last so that they win when a kind occurs twice.
  const objectList = [...withIds(records).map(record => tagJsonOrigin(record, 'list')), ...fromConfig]
  return { template, standard: { ...headOf(source), objectList } }
}

function readFriendlyForm(source: SceneDocument) {
  // The lifting has to come before sceneConfig is read below, or a camera written in worldInfo
  // would yield no record. It changes the source itself, from which the compat payload is built
  // later.
  liftOlderSections(ensureDocumentHalvixIds(source))
  const { template, payload } = extractDefaultModelTemplate(source)
  const config = recordOf(payload.sceneConfig)
  const world = recordOf(payload.worldInfo)
  const records = listFriendlyListSpecs(payload).flatMap(spec => friendlyRecords(payload, spec))
  const objectList = [
    ...runtimeRecordsOf(config, resolveExplicitLights(config, world).lights),
    ...withIds(records),
  ]
  // These serve only where the document itself has no usable value at its top level.
  const inherited = { name: world.name, canvasWidth: config.canvasWidth, canvasHeight: config.canvasHeight }
  return { template, standard: { ...headOf(source, inherited), objectList } }
}

/**
 * Entries are coalesced while still raw, then filtered, and only then laid over the list's
 * defaults and normalized. The meshList check therefore sees the objType that the entry itself
 * gives.
 */
function friendlyRecords(document: SceneDocument, spec: FriendlyListSpec) {
  const list = readFriendlyList(document, spec)
  const entries = spec.preprocess === 'coalesceBoxModelList' ? coalesceBoxModelList(list) : recordsOf(list)
  const kept = spec.listName === 'meshList' ? entries.filter(belongsInMeshList) : entries
  return normalizeAll(
    kept.map(entry => mergeOverDefaults(entry, spec.defaults)),
    spec.objType,
  )
}

function belongsInMeshList(entry: ObjectRecord) {
  if (['box', 'sphere'].includes(kindOf(entry))) return true
  sceneLogger.warn('[meshList] skipping entry: objType must be box or sphere:', entry.objType, entry.name)
  return false
}

/**
 * The result may be shorter than the input, since records that normalize to null are dropped.
 */
function normalizeAll(entries: ObjectRecord[], forceObjType?: string) {
  return entries.map(entry => normalizeObjectRecord(entry, { forceObjType })).filter(isRecord)
}

/** Only content: a light may still go by its `id`. */
function withIds(records: ObjectRecord[]) {
  // The filtered array is new but holds the same objects, so ids written into them show up in the
  // records returned below.
  ensureDocumentHalvixIds({ objectList: records.filter(record => !isRuntimeRecord(record)) })
  return records
}

function headOf(document: SceneDocument, inherited: JsonRecord = {}) {
  // Takes the first filled string, so a numeric version is passed over and the result says next.
  const text = (key: string) =>
    [document[key], inherited[key]].find(value => value && typeof value === 'string')
  const size = (key: string) => numeric(document[key]) ?? numeric(inherited[key])
  return withoutUndefined({
    version: text('version') ?? 'next',
    name: text('name'),
    halvixId: text('halvixId'),
    canvasWidth: size('canvasWidth'),
    canvasHeight: size('canvasHeight'),
  })
}

function nativeSceneEntryOf(world: JsonRecord) {
  // Entries whose jsonData is neither filled text nor a record are passed over, and the first
  // usable one is taken. Text is parsed below, where malformed JSON throws to the caller of
  // normalizeScenePayload.
  const source = recordsOf(world.nativeSceneList).find(
    ({ jsonData }) => trimmed(jsonData) || isRecord(jsonData),
  )
  if (!source) return null
  return { source, json: typeof source.jsonData === 'string' ? JSON.parse(source.jsonData) : source.jsonData }
}
