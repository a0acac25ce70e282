/*
 * Carries scene records onto live three.js objects and reads transforms and poses back from them.
 * Positions, turns and scales are set outright and not added up, so applying a record twice
 * changes nothing more. Joints are found by the names that `buildMannequinMesh` gives its groups.
 */
import { Mesh, type Material, type MeshStandardMaterial, type Object3D } from 'three'
import { wholePose } from '#director-document/library/poses'
import { withLeastTilt } from '#director-document/math/rotations'
import { copyVector } from '#director-document/math/vectors'
import { givenFields } from '#director-document/records'
import { mannequinJoints, type Pose } from '#director-document/schema/mannequin'
import {
  isMannequin,
  rotationVector,
  scaleVector,
  type DirectorScene,
  type SceneObject,
} from '#director-document/schema/scene'
import { fitSunShadow } from './lighting.ts'
import type { DirectorStage } from './stage-types.ts'

/**
 * Goes through invisible parts too, so hidden objects also get their shadows and colours.
 */
export function meshesOf(object: Object3D) {
  const meshes: Mesh[] = []
  object.traverse(part => part instanceof Mesh && meshes.push(part))
  return meshes
}

/**
 * A mesh may have one material or a list, which `flatMap` levels. The set names a shared material
 * once, as with a mannequin's segments.
 */
export const materialsOf = (object: Object3D) =>
  new Set<Material>(meshesOf(object).flatMap(mesh => mesh.material))

export function placeObject(live: Object3D, object: SceneObject) {
  const { x, y, z } = rotationVector(object.rotation)
  live.position.copy(object.position)
  live.rotation.set(x, y, z)
  live.scale.copy(scaleVector(object.scale))
  if (!isMannequin(object)) return
  for (const [joint, { x, y, z }] of Object.entries(wholePose(object.pose)))
    live.getObjectByName(joint)!.rotation.set(x, y, z)
}

/** Imported models keep their own materials. */
export function paintObject(
  live: Object3D,
  { objType, material: { color, roughness, metalness } }: SceneObject,
) {
  if (objType === 'external') return
  for (const material of materialsOf(live) as Set<MeshStandardMaterial>) {
    material.color.set(color)
    // Other kinds of material take the colour alone.
    if (material.isMeshStandardMaterial) Object.assign(material, givenFields({ roughness, metalness }))
  }
}

/** Puts objects and joints where a scene has them, and hides what it hides. It adds and removes nothing. */
export function applyObjectTransforms(
  stage: DirectorStage,
  { objectList }: Pick<DirectorScene, 'objectList'>,
) {
  // The list comes from the caller and `stage.source` stays as it is, so another state of the
  // scene can be shown on the same stage.
  for (const object of objectList) {
    const live = stage.objectOf(object.halvixId)
    if (!live) continue
    placeObject(live, object)
    live.visible = !object.hidden
  }
  // Once, after the loop, because the shadow is fitted to where all objects end up.
  fitSunShadow(stage)
  stage.invalidate()
}

const anglesOf = ({ rotation }: Object3D) => withLeastTilt(copyVector(rotation))

/**
 * Reads the local fields that `placeObject` writes, not world values.
 */
export const transformOf = (live: Object3D) => ({
  position: copyVector(live.position),
  rotation: anglesOf(live),
  scale: copyVector(live.scale),
})

/**
 * Needs a whole mannequin: a joint that can't be found throws.
 */
export const jointsOf = (mannequin: Object3D) =>
  Object.fromEntries(
    mannequinJoints.map(joint => [joint, anglesOf(mannequin.getObjectByName(joint)!)]),
  ) as Pose
