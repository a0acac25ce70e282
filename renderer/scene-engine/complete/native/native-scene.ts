import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { idOf } from '#renderer/scene-engine/document/identities'
import { flattenRecords } from '#renderer/scene-engine/document/sub-scenes'
import type { SceneDeploy } from '#renderer/scene-engine/load/deploy-scene'
import { disposeDescendants, removeNativeEmbeds } from '#renderer/scene-engine/load/scene-reset'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { isScene } from '#renderer/scene-engine/scope/context-binding'
import { registerObject } from '#renderer/scene-engine/scope/live-objects'
import { detachAndUnregister } from '#renderer/scene-engine/scope/object-trees'
import { Group, Light } from 'three'
import { parseNativeJsonAndAdd } from './native-json.ts'

const WRAPPER = '__halvix_native_scene__'

/** A whole scene in the library's own JSON, which a document carries in `nativeSceneList`. */
export function deployNativeSceneEntry(deploy: SceneDeploy) {
  const json = deploy.normalized.nativeSceneEntry?.json
  if (!json) return
  if (deploy.waiting) return embed(json, deploy)
  if (deploy.options.strict)
    throw new Error(
      '[createJsonSceneSimple] an embedded native scene requires createJsonScene; use it or remove nativeSceneList',
    )
  sceneLogger.warn('[createJsonSceneSimple] skipped nativeSceneEntry / nativeSceneList')
}

async function embed(json: unknown, { scene, normalized, runtimeContext }: SceneDeploy) {
  removeNativeEmbeds(scene)
  const wrapper = Object.assign(new Group(), { name: WRAPPER, userData: { __halvixNativeEmbed: true } })
  const record = { objType: 'native', halvixId: WRAPPER }
  const register = () =>
    registerObject(wrapper, record, { bucketCtx: { deployKind: 'native-scene' } }, runtimeContext)
  scene.add(wrapper)
  register()
  const parsed = await parseNativeJsonAndAdd(json, wrapper)
  if (runtimeContext.disposed) return
  // what the document also has a record of is built from that
  const listed = new Set(flattenRecords(normalized.objectList).map(idOf).filter(Boolean))
  disposeDescendants(wrapper, object => listed.has(idOf(attachedRecordOf(object))))
  if (normalized.hasExplicitLights) disposeDescendants(wrapper, object => object instanceof Light)
  if (isScene(parsed)) {
    for (const child of [...parsed.children]) wrapper.add(child)
    const { background, environment, fog } = parsed
    Object.assign(scene, { background, environment, fog })
    detachAndUnregister(parsed)
  }
  register()
}
