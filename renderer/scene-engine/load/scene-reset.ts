/*
 * Takes objects out of a scene, in whole or in part. A full emptying frees or detaches according
 * to the resource policy. The partial ways pick objects by the engine's buckets or by a test on
 * descendants, and dispose of them whatever that policy says.
 */
import { isRecord } from '#contracts/json'
import { recordOf } from '#renderer/scene-engine/basics/values'
import type { NormalizedScene } from '#renderer/scene-engine/document/scene-document'
import { disposeBackdrop } from '#renderer/scene-engine/runtime/backdrop'
import { detachAndUnregister, disposeObjectTree } from '#renderer/scene-engine/scope/object-trees'
import { ENGINE_BUCKETS } from '#renderer/scene-engine/scope/record-indexes'
import { getRuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import type { Object3D, Scene } from 'three'
import type { LoadOptions } from './load-options.ts'

/** Whether what leaves the scene is freed. The first policy that is given decides. */
export function isResourceAutoCleanup(
  { sceneConfig, worldInfo, sourcePayload }: NormalizedScene,
  options: LoadOptions,
) {
  const holders = [
    options,
    sceneConfig.runtimeDefaults,
    sceneConfig,
    worldInfo.runtimeDefaults,
    sourcePayload.sysConfig,
  ]
  // Policies aren't merged. An empty one in the options hides a full one in the scene config, and
  // the result is then true.
  const policy = holders.map(holder => recordOf(holder).resourcePolicy).find(isRecord)
  // `enabled` goes before `autoCleanup`: with true and false, the answer is true.
  return [policy?.enabled, policy?.autoCleanup].find(value => typeof value === 'boolean') ?? true
}

export function emptyScene(scene: Scene, autoCleanup: boolean) {
  // Loops over a copy, since removing a child changes the scene's own array.
  for (const child of [...scene.children]) (autoCleanup ? disposeObjectTree : detachAndUnregister)(child)
  if (autoCleanup) disposeBackdrop(scene)
}

/** Takes out what the engine has built, and leaves what the host has added. */
export function clearEngineBuckets(scene: Scene) {
  const { bucketIndex, objectRegistry } = getRuntimeContext(scene)
  // The set makes an id that is in several buckets count once. Ids without a registered object are
  // passed over.
  for (const id of new Set(ENGINE_BUCKETS.flatMap(bucketIndex.getHalvixIdsInSystemBucket))) {
    const object = objectRegistry.getObjectByHalvixId(id)
    if (object) disposeObjectTree(object)
  }
}

export const removeNativeEmbeds = (scene: Scene) =>
  disposeDescendants(scene, object => object.userData.__halvixNativeEmbed === true)

export function disposeDescendants(root: Object3D, matches: (object: Object3D) => boolean) {
  // Matches are collected first, because disposing during the traversal would change the tree
  // being walked. The root itself is never taken.
  const found: Object3D[] = []
  root.traverse(object => object !== root && matches(object) && found.push(object))
  found.forEach(disposeObjectTree)
}
