// One record for many solids: repeated in one draw call, or joined into one mesh.
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import {
  isFilledList,
  isFilledRecord,
  kindKey,
  listOf,
  recordOf,
  recordsOf,
  without,
} from '#renderer/scene-engine/basics/values'
import { readPosition, readRotation, readScale } from '#renderer/scene-engine/basics/vectors'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { materialsOf } from '#renderer/scene-engine/scope/object-trees'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import { textureSolid } from '#renderer/scene-engine/complete/textures/textured-objects'
import { showRecordTexture } from '#renderer/scene-engine/complete/textures/record-textures'
import { Euler, Group, InstancedMesh, Matrix4, Mesh, Quaternion, Vector3, type Object3D } from 'three'
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js'
import { combineSolid } from './csg.ts'
import {
  addRecordObject,
  applyRecordTransform,
  applyRecordVisibility,
} from '#renderer/scene-engine/builders/placement'
import { buildPrimitiveGeometry } from '#renderer/scene-engine/builders/solid-geometries'
import {
  buildBoxFaceMaterials,
  buildFaceMaterial,
  buildPrimitiveMaterial,
  faceRecordsOf,
  receivesShadow,
} from '#renderer/scene-engine/builders/solid-materials'
import { buildBoxOrPrimitive, primitiveKindOf } from '#renderer/scene-engine/builders/solids'

/** What belongs to the record as a whole, and to none of its members. */
const OF_THE_WHOLE = [
  'halvixId',
  'refName',
  'events',
  'instance',
  'transforms',
  'combineArr',
  'businessInfoArr',
]

/** The row for "instanced". */
export function createInstancedObject(record: ObjectRecord, parent: Object3D) {
  if (!isFilledList(record.transforms))
    return sceneLogger.warn('[deployInstancedMesh] transforms is empty:', record.name)
  // The copy is built as a box whatever kind the record named, and only afterwards is the record
  // itself marked. Its `instance: true` is the flag `placeSolid` reads to leave the record's own
  // transform alone. When nothing could be built, `solid` is undefined and is returned without
  // being added to the parent.
  const solid = buildInstancedBox({ ...record, objType: 'box' }, parent)
  Object.assign(record, { objType: 'instanced', instance: true })
  return solid && addRecordObject(solid, record, parent)
}

/** Each transform places one solid; the record's own placement isn't applied. */
export function buildInstancedBox(record: ObjectRecord, scope: Scope) {
  if (!isFilledList(record.transforms)) return undefined
  const kind = primitiveKindOf(record)
  const material =
    kind === 'box' ? buildBoxFaceMaterials(record) : buildPrimitiveMaterial(recordOf(record.material))
  // An instanced mesh below gets a single material, so a record with face records takes the group
  // path. A material list without face records stays here, and its first entry covers all sides.
  if (Array.isArray(material) && faceRecordsOf(record).length > 0)
    return buildInstancedBoxGroup(record, scope)
  const geometry = buildPrimitiveGeometry(kind, recordOf(record.geometry))
  // The number of instances is fixed by the list: three transforms give a count of 3 and matrices
  // at 0, 1 and 2.
  const mesh = new InstancedMesh(geometry, [material].flat()[0], record.transforms.length)
  for (const [index, transform] of record.transforms.entries())
    mesh.setMatrixAt(index, transformMatrixFromRecord(transform))
  // Both bounds take in the instance matrices, so they must follow the loop. Computed before it,
  // they would enclose the instances at their initial identity matrices.
  mesh.computeBoundingSphere()
  mesh.computeBoundingBox()
  textureSolid(mesh, record, completeContext(scope))
  return finish(mesh, record, record.materials ?? faceRecordsOf(record))
}

/** Where the faces differ, each solid needs materials of its own. */
function buildInstancedBoxGroup(record: ObjectRecord, scope: Scope) {
  const members = listOf(record.transforms).map(transform => {
    const { position, rotation, scale } = recordOf(transform)
    // The keys of the whole are dropped first, so no member repeats the record's id or its list of
    // transforms. The member's three placement fields come after the spread and replace the
    // record's own, even where the transform leaves one undefined.
    return buildBoxOrPrimitive({ ...without(record, ...OF_THE_WHOLE), position, rotation, scale }, scope)
  })
  return finish(new Group().add(...members), record, record.materials)
}

/** Nothing for a record whose lists don't match. */
export function buildMergedBox(record: ObjectRecord, scope: Scope) {
  const [sizes, looks, transforms] = [record.geometryArr, record.materialArr, record.transforms].map(listOf)
  if (!record.merge || !sizes?.length || sizes.length !== looks?.length) return undefined
  const context = completeContext(scope)
  const parts = sizes.map((size, index) => {
    const geometry = buildPrimitiveGeometry(primitiveKindOf({ ...record, geometry: size }), recordOf(size))
    // Transforms count only when there is one for each size. With three sizes and two transforms
    // none is applied, and all three parts keep the placement their geometry was built with.
    if (transforms?.length === sizes.length)
      geometry.applyMatrix4(transformMatrixFromRecord(transforms[index]))
    return geometry
  })
  // The materials keep the order of the looks. Merging with groups gives part 0 material index 0,
  // part 1 index 1 and so on, so sorting or filtering either list alone would paint the wrong
  // parts.
  const materials = looks.map(look => {
    const material = buildPartMaterial(recordOf(look))
    showRecordTexture(recordOf(look), [material], { runtimeScope: context })
    return material
  })
  const mesh = new Mesh(mergeGeometries(parts, true), materials)
  // The merged geometry holds its own copy of the vertex data, so the parts can go once the merge
  // is done, but not before.
  for (const part of parts) part.dispose()
  for (const entry of recordsOf(record.combineArr)) combineSolid(mesh, entry, context)
  return finish(mesh, record, looks)
}

/**
 * One filled field is enough: `{ position: { x: 1 } }` passes, with rotation and scale left to
 * their readers. With none filled, the error is logged and an identity matrix keeps the slot, so
 * later solids don't shift to another index.
 */
function transformMatrixFromRecord(transform: unknown) {
  const { position, rotation, scale } = recordOf(transform)
  if (!isFilledRecord(position) && !isFilledRecord(rotation) && !isFilledRecord(scale)) {
    sceneLogger.error('Failed to compute transform matrix: invalid data!')
    return new Matrix4()
  }
  const { x, y, z } = readRotation(rotation)
  return new Matrix4().compose(
    new Vector3().copy(readPosition(position)),
    new Quaternion().setFromEuler(new Euler(x, y, z)),
    new Vector3().copy(readScale(scale)),
  )
}

/** Many solids stand where their transforms put them. */
export function placeSolid(object: Object3D, record: ObjectRecord) {
  if (!record.instance && !record.merge) applyRecordTransform(object, record)
}

function buildPartMaterial(look: ObjectRecord) {
  // White stands before the spread, so a colour given by the look itself wins. Looks of other
  // kinds pass through unchanged.
  return buildFaceMaterial(kindKey(look.type) === 'standard' ? { color: '#ffffff', ...look } : look)
}

/**
 * Runs last for each kind of result, so that the geometry and materials handed to the tracker are
 * those the object ends up with. A null name falls back to `boxInfoId` and then to "newModel",
 * while an empty name is kept. Shadows are cast unless the record says exactly `false`.
 */
function finish<T extends Mesh | Group>(object: T, record: ObjectRecord, looks: unknown) {
  object.name = String(record.name ?? record.boxInfoId ?? 'newModel')
  object.receiveShadow = receivesShadow(looks)
  object.castShadow = record.castShadow !== false
  applyRecordVisibility(object, record)
  trackDisposable([object instanceof Mesh && object.geometry, materialsOf(object)])
  return object
}
