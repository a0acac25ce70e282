// Models in files of their own.
import { createGltfLoader } from '#renderer/scene-engine/models/gltf-loader'
import { sharedLoadingManager } from '#renderer/scene-engine/complete/assets/loading-status'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { kindKey, recordOf, trimmed } from '#renderer/scene-engine/basics/values'
import type { DeployContext } from '#renderer/scene-engine/deploy/deploy-context'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { registerGltfAnimationMixers } from '#renderer/scene-engine/complete/motion/model-mixers'
import {
  isNativeParseMode,
  loadNativeObjectModelAsync,
} from '#renderer/scene-engine/complete/native/native-json'
import type { Object3D } from 'three'
import { isBufferMeshFormat, parseMeshBytes, readMeshBytes } from './mesh-import.ts'
import {
  extensionOf,
  isArchiveModelRecord,
  resolveAssetUrl,
  resolveModelFileType,
  urlFolder,
} from './model-files.ts'
import { paintModel } from './model-materials.ts'
import { loadObjModelAsync } from './obj-models.ts'
import { placeExternalModel } from './place-model.ts'

/** The row for "externalModel". It settles with the model, and fails where the file does. */
export async function deployExternalModel(record: ObjectRecord, parent: Object3D, context: DeployContext) {
  // The archive code is imported only when a record needs it, so plain model files do not load it.
  if (!isArchiveModelRecord(record)) return loadExternalModelAsync(record, parent, context)
  const { loadArchiveModel } = await import('#renderer/scene-engine/complete/archives/archive-models')
  return loadArchiveModel(record, parent, context)
}

async function loadExternalModelAsync(record: ObjectRecord, parent: Object3D, context: DeployContext) {
  // A record without a path is no failure: it yields no model and does not throw.
  if (!trimmed(record.modelPath)) return undefined
  const type = resolveModelFileType(record)
  if (!type)
    throw new Error(
      'External model type resolution failed: provide modelFileType or use recognizable modelPath extension',
    )
  // The type picks one loader. OBJ has a route of its own here, although the mesh import can parse
  // it too, and whatever matches no branch ends in the coded error below.
  if (type === 'gltf' || type === 'glb') return loadGltfAsync(record, parent, context)
  if (isNativeParseMode(type))
    return loadNativeObjectModelAsync(record, parent, { loadingManager: sharedLoadingManager })
  if (type === 'obj') return loadObjModelAsync(record, parent, context)
  if (isBufferMeshFormat(type)) return loadBufferExternalModelAsync(record, parent, context)
  throw unsupportedModelError(type)
}

/** The row for "skinned". */
export async function loadSkinnedModel(record: ObjectRecord, parent: Object3D, context: DeployContext) {
  // Warns and settles without a model, where a missing path on an external model passes silently.
  if (!trimmed(record.modelPath))
    return sceneLogger.warn('[loadSkinnedModel] missing modelPath:', record.name)
  // The record's own fields win over the extension. Unlike resolveModelFileType, this does not
  // look at objType. With neither field set, a path such as "hero.fbx?v=2" gives "fbx".
  const type = kindKey(record.modelFileType) || kindKey(record.fileType) || extensionOf(record.modelPath)
  if (!type)
    sceneLogger.warn('[loadSkinnedModel] cannot resolve model type, defaulting to glb:', record.modelPath)
  // Written into the record because loadExternalModelAsync works the type out again from it, and
  // would throw where the default of glb is meant to apply.
  record.modelFileType = type || 'glb'
  return loadExternalModelAsync(record, parent, context)
}

async function loadGltfAsync(record: ObjectRecord, parent: Object3D, context: DeployContext) {
  // An empty base means that a relative path is resolved against the page.
  const url = resolveAssetUrl('', record.modelPath)
  if (!url) throw new Error(`[loadGltf] cannot resolve modelPath: ${String(record.modelPath)}`)
  const loader = await createGltfLoader(sharedLoadingManager)
  const gltf = await loader.loadAsync(url).catch(cause => {
    // The new message names the address, and the loader's own error stays available as the cause.
    throw new Error(`[loadGltf] load failed: ${url}`, { cause })
  })
  const model = placeExternalModel(gltf.scene, record, parent, context)
  // The scene can be disposed while the file is loading. The model is still returned, but it is
  // neither painted nor given mixers.
  if (context.runtimeContext.disposed) return model
  paintModel(model, recordOf(record.material))
  // Needs the whole glTF result, since the animation clips are beside its scene and not inside it.
  registerGltfAnimationMixers(model, gltf, record)
  return model
}

async function loadBufferExternalModelAsync(record: ObjectRecord, parent: Object3D, context: DeployContext) {
  const url = resolveAssetUrl('', record.modelPath)
  if (!url) throw new Error(`[loadBufferExternalModel] cannot resolve modelPath: ${String(record.modelPath)}`)
  // The folder of the model's address goes along, so that pictures named relative to the file can
  // be found: for a path ending in "models/robot.fbx" it ends in "models/".
  const parsed = await parseMeshBytes(resolveModelFileType(record), await readMeshBytes(url), {
    resourcePath: urlFolder(url),
    fileName: String(record.modelPath),
    loadingManager: sharedLoadingManager,
  })
  const model = placeExternalModel(parsed, record, parent, context)
  // As with glTF, a model that arrives after disposal is returned unpainted.
  if (!context.runtimeContext.disposed) paintModel(model, recordOf(record.material))
  return model
}

/**
 * The code is in the message and also a property, so callers can test it without reading text.
 */
const unsupportedModelError = (type: string) =>
  Object.assign(new Error(`E_EXTERNAL_MODEL_UNSUPPORTED: unsupported external model type "${type}"`), {
    code: 'E_EXTERNAL_MODEL_UNSUPPORTED',
  })
