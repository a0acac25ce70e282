/*
 * Writes a live scene back as a document, laid over the one it came from. Captured objects are
 * merged by key into the base's list, while camera, controls and lights go into `sceneConfig` and
 * their records leave the list. The order counts: the export check comes before the capture, base
 * records that now sit deeper in a captured tree go before the merge, and runtime records go after
 * it. The layout is converted last, when everything is in place.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { toPlainJson } from '#renderer/scene-engine/complete/basics/plain-json'
import {
  isFilledList,
  overlay,
  recordOf,
  recordsOf,
  trimmed,
  without,
  withoutUndefined,
} from '#renderer/scene-engine/basics/values'
import { idOf } from '#renderer/scene-engine/document/identities'
import {
  DEEPEST,
  mergeListsByKey,
  mergeObjectLists,
  recordIdentityKey,
} from '#renderer/scene-engine/complete/document/merge-lists'
import { isRuntimeRecord, kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord, SceneDocument } from '#renderer/scene-engine/document/scene-document'
import {
  convertSubSceneLayout,
  type SubSceneLayout,
} from '#renderer/scene-engine/complete/document/sub-scene-layouts'
import { flattenRecords } from '#renderer/scene-engine/document/sub-scenes'
import { getDomainDescriptor } from '#renderer/scene-engine/domains/domain-registry'
import { exportSceneNativeJson } from '#renderer/scene-engine/complete/native/native-json'
import type { SceneCamera } from '#renderer/scene-engine/runtime/cameras'
import type { SceneControls } from '#renderer/scene-engine/runtime/controls'
import { isScene } from '#renderer/scene-engine/scope/context-binding'
import { Camera, type Scene } from 'three'
import { assertSceneExportable } from './capture-descriptor.ts'
import {
  captureTree,
  collectCameraAttachedRecords,
  collectExportRoots,
  isExportSkippedObject,
  type CaptureOptions,
} from './capture-record.ts'
import { baseSectionOf, captureCamera, captureControls, captureSceneLights } from './capture-runtime.ts'

type RuntimeTarget = { camera?: SceneCamera | null; controls?: SceneControls | null }

export type ExportOptions = CaptureOptions & {
  /** Fails where a domain's edits aren't confirmed yet. */
  assertExportable?: boolean
  /** False leaves out the base's records that have no live object. */
  merge?: boolean
  /**
   * Taken whole in preference to target; the two are not mixed, so a runtimeTarget without
   * controls hides those in target.
   */
  runtimeTarget?: RuntimeTarget
  target?: RuntimeTarget
  /**
   * Only an explicit false has an effect. The runtime sections are then removed from
   * `sceneConfig`, and the runtime records from the list.
   */
  includeRuntimeRecords?: boolean
  /**
   * Where given, the sounds and the embedded native scenes are read from it instead of from the
   * base.
   */
  basePayload?: unknown
  /** Also writes the whole scene in the rendering library's own JSON. */
  embedNative?: boolean
  /**
   * This and space matter only with embedNative, when the options are handed on to
   * exportSceneNativeJson.
   */
  sanitizeUserData?: boolean
  space?: number
  subSceneLayout?: SubSceneLayout
}

const HEADER_FIELDS = 'halvixId name version assetLibrary descriptorBinding canvasWidth canvasHeight'.split(
  ' ',
)
/**
 * Removed only when runtime records are unwanted; other keys of `sceneConfig` stay.
 */
const RUNTIME_SECTIONS = ['scene', 'camera', 'renderer', 'controls', 'lights', 'renderLoop']

/** A live scene as a document: its objects where they now stand, over the document it was loaded from. */
export function sceneToStandardJson(scene: Scene, base: unknown = {}, options: ExportOptions = {}) {
  // The default has to be passed to the export check by hand, since that check skips nothing on
  // its own. The capture functions apply the same default themselves.
  const { shouldSkipObject = isExportSkippedObject } = options
  if (options.assertExportable === true) assertSceneExportable(scene, { shouldSkipObject })
  const document = recordOf(toPlainJson(base, DEEPEST))
  const target = options.runtimeTarget ?? options.target
  const captured = collectExportRoots(scene, options)
    .map(root => captureTree(root, options))
    .filter(record => record !== null)
  // Records without a key stay out of the set, so a keyless camera record isn't mistaken for one
  // already captured.
  const keys = new Set(captured.map(recordIdentityKey).filter(Boolean))
  const carried = collectCameraAttachedRecords(scene, target?.camera, options)
  captured.push(...carried.filter(record => !keys.has(recordIdentityKey(record))))

  // what now stands below another object is no longer at the root
  const roots = new Set(captured.map(idOf))
  // With g1 captured and m1 now inside it, a base list of [g1, m1] shrinks to [g1]. Otherwise the
  // merge would bring m1 back at the root beside its nested self.
  const below = new Set(flattenRecords(captured).map(idOf)).difference(roots)
  const baseList = recordsOf(document.objectList).filter(record => !below.has(idOf(record)))
  const objectList = options.merge === false ? captured : mergeExportObjectList(baseList, captured)
  const header = pickDocumentHeaderFields(document)
  // Gets the base's list and not the merged one, so fields of the loaded camera and controls
  // records are kept even when merge is false.
  const runtime = captureRuntime(scene, baseList, recordOf(header.sceneConfig), options)
  const source = recordOf(options.basePayload ?? document)
  const { nativeSceneList } = recordOf(source.worldInfo)
  // Filtered after the merge, because the base may bring in runtime records that the capture had
  // skipped.
  const kept = objectList.filter(record => !runtime.replaces(record))
  const exported: SceneDocument = {
    ...header,
    objectList: kept.some(isAudio) ? kept : mergeExportObjectList(kept, audioRecordsOf(source)),
    sceneConfig: runtime.sceneConfig,
    ...(isFilledList(nativeSceneList) && { worldInfo: { nativeSceneList } }),
    saveMeta: {
      ...recordOf(header.saveMeta),
      exportMode: 'standard_primary',
      exportedAt: new Date().toISOString(),
    },
  }
  // Replaces the whole worldInfo, so native scenes carried over from the source give way to the
  // one written now.
  if (options.embedNative === true) {
    const { jsonString } = exportSceneNativeJson(scene, options)
    exported.worldInfo = { nativeSceneList: [{ jsonData: jsonString }] }
  }
  return recordOf(toPlainJson(convertSubSceneLayout(exported, options.subSceneLayout ?? 'nested'), DEEPEST))
}

/**
 * For callers that hold no typed scene. It throws for anything but a live scene, and basePayload
 * serves as the base document too.
 */
export function sceneToStandardJsonSimple(scene: unknown, options: ExportOptions = {}) {
  if (!isScene(scene)) throw new Error('sceneToStandardJsonSimple: a live scene is required')
  return sceneToStandardJson(scene, recordOf(options.basePayload), options)
}

function pickDocumentHeaderFields(base: JsonRecord): JsonRecord {
  const { assetLibrary, descriptorBinding } = recordOf(base.worldInfo)
  // The base's own fields come last and so win over those in worldInfo. What isn't a header field,
  // `sceneConfig` or saveMeta doesn't get through from here.
  const fields = { assetLibrary, descriptorBinding, ...base }
  return withoutUndefined({
    ...Object.fromEntries(HEADER_FIELDS.map(key => [key, fields[key as keyof typeof fields]])),
    sceneConfig: isRecord(base.sceneConfig) ? base.sceneConfig : undefined,
    saveMeta: isRecord(base.saveMeta) ? base.saveMeta : undefined,
  })
}

/**
 * On a shared key the arriving record replaces the old one whole, and only two domain records are
 * blended. An empty incoming list leaves the base's records as they are.
 */
const mergeExportObjectList = (base: unknown, incoming: unknown) =>
  isFilledList(incoming)
    ? mergeListsByKey(base, incoming, (old, arrived) =>
        [old, arrived].every(record => kindOf(record) === 'domain')
          ? mergeDomainRecords(old, arrived)
          : arrived,
      )
    : recordsOf(toPlainJson(base, DEEPEST))

function mergeDomainRecords(base: ObjectRecord, incoming: ObjectRecord): ObjectRecord {
  const key = trimmed(incoming.domain) || trimmed(base.domain)
  const domain = getDomainDescriptor(key)
  // Items are matched by the domain's own key and merged by its own function where it has one, and
  // by the general list merge otherwise.
  const merge = domain?.mergePersistDescriptor
  const items = merge
    ? mergeListsByKey(base.items, incoming.items, merge, domain.persistMergeKey)
    : mergeObjectLists(base.items, incoming.items)
  return overlay(base, incoming, { domain: key, items })
}

/** What stands in `sceneConfig` must not stand in the list as well, or it would double at each round. */
function captureRuntime(scene: Scene, list: ObjectRecord[], config: JsonRecord, options: ExportOptions) {
  if (options.includeRuntimeRecords === false)
    return { sceneConfig: without(config, ...RUNTIME_SECTIONS), replaces: isRuntimeRecord }
  // Undefined falls back to the first camera in the scene, but null doesn't: then no camera is
  // captured, and the one in `sceneConfig` stays. Controls have no such fallback.
  const { camera = firstCameraOf(scene), controls } = options.runtimeTarget ?? options.target ?? {}
  const sections = withoutUndefined({
    camera: camera ? captureCamera(camera, baseSectionOf(list, 'camera', config.camera)) : undefined,
    controls: controls
      ? captureControls(controls, baseSectionOf(list, 'controls', config.controls))
      : undefined,
    // an empty list too: without one, the next load would add its own lights
    lights: captureSceneLights(scene),
  })
  // Lights are captured each time, so their records always go. Camera and controls records go only
  // when a live one has taken their place, or they would be lost.
  const replaced = ['light', camera && 'camera', controls && 'controls']
  return {
    sceneConfig: { ...config, ...sections },
    replaces: (record: ObjectRecord) => replaced.includes(kindOf(record)),
  }
}

function firstCameraOf(scene: Scene) {
  let first: SceneCamera | undefined
  scene.traverse(object => {
    // Keeps the first camera in traversal order, however deep it is; later ones don't replace it.
    if (object instanceof Camera) first ??= object as SceneCamera
  })
  return first
}

const isAudio = (record: ObjectRecord) => kindOf(record) === 'audio'

function audioRecordsOf({ objectList, worldInfo }: SceneDocument) {
  // Sounds in the list win over worldInfo.audioList, which is read only when the list has none.
  // Its entries get an objType, since isAudio and the merge go by kind.
  const listed = recordsOf(objectList).filter(isAudio)
  if (listed.length > 0) return listed
  return recordsOf(recordOf(worldInfo).audioList).map(record => ({ ...record, objType: 'audio' }))
}
