import {
  isFilledList,
  isFilledRecord,
  jsonCopy,
  recordOf,
  without,
  withoutUndefined,
} from '#renderer/scene-engine/basics/values'
import { resolveSceneExtensions } from '#renderer/scene-engine/complete/assets/texture-url-cache'
import { resolveHelpersConfig, RUNTIME_SECTIONS } from '#renderer/scene-engine/document/runtime-records'
import type { SceneDocument, StandardPayload } from '#renderer/scene-engine/document/scene-document'

/**
 * The standard form of a document that was loaded in any form. Its records are the load's own, and nothing else
 * that it said is lost. A section that has become a record isn't said twice.
 */
export function documentOfLoad(written: SceneDocument, payload: StandardPayload): SceneDocument {
  const config = recordOf(written.sceneConfig)
  const world = recordOf(written.worldInfo)
  const { nativeSceneList } = world
  const lights = [world.lights, config.lights].find(Array.isArray)
  const extensions = {
    ...resolveSceneExtensions(config, world),
    ...recordOf(written.extensions),
  }
  return jsonCopy({
    ...withoutUndefined({
      assetLibrary: written.assetLibrary ?? world.assetLibrary,
      descriptorBinding: written.descriptorBinding ?? world.descriptorBinding,
      businessInfo: written.businessInfo,
    }),
    ...payload,
    sceneConfig: withoutUndefined({
      runtimeDefaults: world.runtimeDefaults,
      interaction: world.interaction,
      threeRevision: world.threeRevision,
      ...without(config, ...RUNTIME_SECTIONS, 'lights'),
      helpers: resolveHelpersConfig(config, world) ?? undefined,
      extensions: isFilledRecord(extensions) ? extensions : undefined,
      // an empty list means that there shall be no light
      lights: lights?.length === 0 ? [] : undefined,
    }),
    ...(isFilledList(nativeSceneList) && { worldInfo: { nativeSceneList } }),
  })
}
