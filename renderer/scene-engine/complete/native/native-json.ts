// The rendering library's own JSON, as its `toJSON` writes it.
import { isRecord, type JsonRecord } from '#contracts/json'
import { normalizeAssetUrl } from '#renderer/scene-engine/assets/asset-urls'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { setUpLoader } from '#renderer/scene-engine/complete/assets/loader-settings'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { toPlainJson } from '#renderer/scene-engine/complete/basics/plain-json'
import { finite, kindKey, recordOf, trimmed, withoutUndefined } from '#renderer/scene-engine/basics/values'
import { applyRecordTransform } from '#renderer/scene-engine/builders/placement'
import type { ObjectRecord, SceneDocument } from '#renderer/scene-engine/document/scene-document'
import { registerObject } from '#renderer/scene-engine/scope/live-objects'
import { disposeObjectTree } from '#renderer/scene-engine/scope/object-trees'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { RuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import { ObjectLoader, Scene, type LoadingManager, type Object3D } from 'three'

type LoaderOptions = { loadingManager?: LoadingManager }
type ExportOptions = {
  shouldSkipObject?(child: Object3D): boolean
  sanitizeUserData?: boolean
  space?: number
}

const EMPTY_LISTS =
  'boxModelList sphereModelList groupList lineList infoPanelList heatList windList objModelList'.split(' ')

export const isNativeParseMode = (value: unknown) => ['three', 'halvix', 'object'].includes(kindKey(value))

export function isNativeJsonObject(value: unknown): value is JsonRecord {
  const { worldInfo, metadata, object, geometries, materials } = recordOf(value)
  if (isRecord(worldInfo) || !isRecord(metadata) || !trimmed(recordOf(object).type)) return false
  const stamped =
    metadata.type === 'Object' || typeof metadata.version === 'number' || trimmed(metadata.generator) !== ''
  return stamped || Array.isArray(geometries) || Array.isArray(materials)
}

export const wrapNativeSceneJson = (payload: unknown, { label, halvixId }: JsonRecord = {}) =>
  isNativeJsonObject(payload) ? nativeJsonToSceneDocument(payload, { label, halvixId }) : payload

/** It is shown once the host has registered a domain "nativeThree" that parses the record's `json`. */
function nativeJsonToSceneDocument(json: JsonRecord, options: JsonRecord = {}): SceneDocument {
  const { position, rotation, scale, visible, resourcePath, path, crossOrigin } = options
  const placement = withoutUndefined({ position, rotation, scale, visible, resourcePath, path, crossOrigin })
  const label = trimmed(options.label)
  return withoutUndefined({
    worldInfo: {
      ...Object.fromEntries(EMPTY_LISTS.map(name => [name, []])),
      domainModelList: [{ domain: 'nativeThree', handler: 'parseInline', json, ...placement }],
    },
    halvixId: trimmed(options.halvixId) || undefined,
    label: label.replace(/\.json$/i, '') || label || undefined,
  })
}

/** Settles when the model has arrived, or its failure is logged. */
export async function loadNativeObjectModel(record: ObjectRecord, parent: Object3D, options?: LoaderOptions) {
  try {
    await loadNativeObjectModelAsync(record, parent, options)
  } catch (error) {
    sceneLogger.error('[nativeJson] model load failed:', record.modelPath, error)
  }
}

export async function loadNativeObjectModelAsync(
  record: ObjectRecord,
  parent: Object3D,
  options: LoaderOptions = {},
) {
  if (!trimmed(record.modelPath)) return undefined
  const context = completeContext(parent)
  const loader = setUpObjectLoader(new ObjectLoader(options.loadingManager), record)
  return placeLoaded(await loader.loadAsync(normalizeAssetUrl(record.modelPath)), record, parent, context)
}

export async function parseNativeJsonAndAdd(
  json: unknown,
  parent: Object3D,
  record: ObjectRecord = {},
  options: LoaderOptions = {},
) {
  if (!isRecord(json) || !parent) throw new Error('parseNativeJsonAndAdd: json and scene are required')
  const context = completeContext(parent)
  const loader = setUpObjectLoader(new ObjectLoader(options.loadingManager), record)
  return placeLoaded(await loader.parseAsync(json), record, parent, context)
}

export function exportSceneNativeJson(
  scene: Scene,
  { shouldSkipObject, sanitizeUserData, space }: ExportOptions = {},
) {
  const plainData = (object: Object3D) => recordOf(toPlainJson(object.userData))
  const root = Object.assign(new Scene(), { name: scene.name || 'scene_export', userData: plainData(scene) })
  // lent, as sounds and other objects with live parts can't be copied
  root.children = scene.children.filter(child => !shouldSkipObject?.(child))
  scene.updateMatrixWorld() // only matrices are written
  const originals = new Map<Object3D, Object3D['userData']>()
  try {
    if (sanitizeUserData !== false)
      scene.traverse(object => {
        originals.set(object, object.userData)
        object.userData = plainData(object)
      })
    const jsonObj = root.toJSON()
    return { jsonObj, jsonString: JSON.stringify(jsonObj, null, finite(space) ?? 2) }
  } finally {
    for (const [object, userData] of originals) object.userData = userData
  }
}

export const setUpObjectLoader = <T extends ObjectLoader>(
  loader: T,
  { path, resourcePath, crossOrigin }: ObjectRecord,
) =>
  setUpLoader(loader, {
    path: normalizeAssetUrl(path),
    resourcePath: normalizeAssetUrl(resourcePath),
    crossOrigin,
  })

function placeLoaded(object: Object3D, record: ObjectRecord, parent: Object3D, context: RuntimeContext) {
  if (context.disposed) {
    disposeObjectTree(object)
    return object
  }
  applyRecordTransform(trackDisposable(object), record)
  object.visible = record.visible !== false
  parent.add(object)
  return registerObject(object, record, {}, context)
}
