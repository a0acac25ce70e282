// A model that stays before the camera, like what a walker carries.
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { finite, kindKey } from '#renderer/scene-engine/basics/values'
import { readScale } from '#renderer/scene-engine/basics/vectors'
import { applyRecordTransform } from '#renderer/scene-engine/builders/placement'
import type { DeployContext } from '#renderer/scene-engine/deploy/deploy-context'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import {
  applyViewModelFollow,
  attachViewModelToCamera,
  followedCameraOf,
  setViewModelFollow,
} from '#renderer/scene-engine/complete/motion/view-model-follow'
import { materialsOf } from '#renderer/scene-engine/scope/object-trees'
import { Box3, Group, Mesh, SkinnedMesh, Vector3, type Camera, type Object3D, type Scene } from 'three'

/** Drawn after the scene. */
const RENDER_ORDER = 10

/** Whether the model was attached; else it is an ordinary one. */
export function attachViewModel(
  record: ObjectRecord,
  model: Object3D,
  { scene, camera }: Pick<DeployContext, 'scene' | 'camera'>,
) {
  const name = record.name ?? record.refName
  if (!record.attachTo) return false
  if (kindKey(record.attachTo) !== 'camera') {
    sceneLogger.warn(
      `[loadGltf] unsupported attachTo="${String(record.attachTo)}", adding as normal model:`,
      name,
    )
    return false
  }
  if (camera && scene) return mountViewModel(camera, model, scene, record)
  sceneLogger.warn('[viewModelAttach] attachTo=camera but no camera at deploy time:', name)
  return false
}

/** The pivot is placed before the camera; the content in it has the model's size. */
function mountViewModel(camera: Camera, model: Object3D, scene: Scene, record: ObjectRecord) {
  const pivot = new Group()
  const content = new Group()
  const name = String(record.refName || record.name || 'viewmodel')
  pivot.name = `${name}_pivot`
  content.name = `${name}_content`
  pivot.add(content.add(model))
  model.addEventListener('removed', () => pivot.removeFromParent())
  const isFitted = record.viewModelFit ?? true
  if (isFitted) fitViewModelContent(content, record)
  if (record.applyTransform !== false) {
    applyRecordTransform(pivot, { ...record, scale: undefined })
    if (!isFitted) content.scale.copy(readScale(record.scale))
  }
  pivot.traverse(object => {
    object.frustumCulled = false
    if (!(object instanceof Mesh)) return
    object.renderOrder = RENDER_ORDER
    for (const material of materialsOf(object)) material.depthTest = material.depthWrite = true
  })
  scene.add(pivot)
  setViewModelFollow(pivot, camera)
  applyViewModelFollow(pivot, camera)
  attachViewModelToCamera(pivot, camera)
  return true
}

/** The record of a view model places its pivot, before the camera. */
export function placeModel(model: Object3D, record: ObjectRecord) {
  if (record.applyTransform === false) return
  const pivot = model.parent?.parent
  const camera = pivot && followedCameraOf(pivot)
  if (!camera) return applyRecordTransform(model, record)
  applyRecordTransform(pivot, { ...record, scale: undefined })
  setViewModelFollow(pivot, camera)
}

/** Scales the content to its wanted size, and centres it unless it has a skeleton, whose origin its maker chose. */
function fitViewModelContent(content: Object3D, { viewModelMaxSize }: ObjectRecord) {
  content.updateWorldMatrix(true, true)
  const box = new Box3().setFromObject(content)
  if (box.isEmpty()) return
  const scale = (finite(viewModelMaxSize) ?? 1) / Math.max(...box.getSize(new Vector3()), 1e-6)
  let hasSkeleton = false
  content.traverse(object => (hasSkeleton ||= object instanceof SkinnedMesh))
  content.scale.multiplyScalar(scale)
  if (!hasSkeleton) content.position.sub(box.getCenter(new Vector3()).multiplyScalar(scale))
}
