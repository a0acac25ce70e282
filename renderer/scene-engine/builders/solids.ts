/*
 * Builds boxes and other solids from records and adds them to the scene. A record is first sorted
 * into one solid or many; a single one gets its geometry and material, is placed, and then runs
 * through the registered steps. Only after that does `addRecordObject` put it under its parent, so
 * the steps work on a mesh that is placed but not yet in the scene.
 */
import { isRecord } from '#contracts/json'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { createStepTable } from '#renderer/scene-engine/basics/step-table'
import { listOf, recordOf } from '#renderer/scene-engine/basics/values'
import { solidNamedBy, type SolidKind } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { attachRecordToObject } from '#renderer/scene-engine/scope/attached-record'
import {
  getRuntimeContext,
  type RuntimeContext,
  type Scope,
} from '#renderer/scene-engine/scope/runtime-context'
import { Mesh, type Object3D } from 'three'
import { addRecordObject, applyRecordPlacement } from './placement.ts'
import { buildPrimitiveGeometry } from './solid-geometries.ts'
import {
  buildBoxFaceMaterials,
  buildPrimitiveMaterial,
  faceRecordsOf,
  receivesShadow,
} from './solid-materials.ts'

/**
 * A step changes the mesh in place, since its return value is not used.
 */
export type SolidStep = (mesh: Mesh, record: ObjectRecord, context: RuntimeContext) => void

/** What becomes of a solid once it is built and placed, before it is shown. */
export const solidSteps = createStepTable<SolidStep>()(['textures', 'csg', 'growIn'])

/**
 * A record that names no known solid is taken for a box.
 */
export const primitiveKindOf = ({ boxType, geometry, objType }: ObjectRecord) =>
  solidNamedBy(boxType, recordOf(geometry).type, objType) ?? 'box'

/** One record can stand for many solids, repeated or joined. */
export const manySolids: Partial<
  Record<'instance' | 'merge', (record: ObjectRecord, scope: Scope) => Object3D | undefined>
> = {}

/**
 * Repeating wins over joining when a record asks for both. Joining is asked for by `merge`, or by
 * having both `geometryArr` and `materialArr`. While no builder stands in `manySolids` for the
 * wish, the record becomes a single solid.
 */
export function createBoxObject(record: ObjectRecord | null, parent: Object3D) {
  if (!record) return sceneLogger.error('Failed to create box: invalid box data!')
  const isJoined = record.merge || (record.geometryArr && record.materialArr)
  const buildMany = record.instance ? manySolids.instance : isJoined ? manySolids.merge : undefined
  const solid = (buildMany ?? buildBoxOrPrimitive)(record, parent)
  // A builder for many solids may return undefined, and then nothing is added.
  return solid && addRecordObject(solid, record, parent)
}

/**
 * Builds the mesh without adding it to anything; `scope` serves just to find the runtime context
 * for the steps. A caller who wants it in the scene has to add it.
 */
export function buildBoxOrPrimitive(record: ObjectRecord, scope: Scope) {
  const kind = primitiveKindOf(record)
  const mesh = kind === 'box' ? buildBoxMesh(record) : buildPrimitiveMesh(record, kind)
  trackDisposable([mesh.geometry, mesh.material])
  mesh.name = String(record.name ?? record.boxInfoId ?? 'newModel')
  // seen only where the document switches shadow maps on
  mesh.castShadow = record.castShadow !== false
  // Placement and record come before the loop, so that each step finds the mesh with its final
  // transform and its record attached.
  attachRecordToObject(applyRecordPlacement(mesh, record), record)
  for (const step of solidSteps) step(mesh, record, getRuntimeContext(scope))
  return mesh
}

function buildBoxMesh(record: ObjectRecord): Mesh {
  const { geometry } = record
  // Missing and zero sides are replaced in the record itself, so that later readers of the record
  // see the size that was built.
  if (isRecord(geometry)) for (const side of ['width', 'height', 'depth']) geometry[side] ||= 1
  const mesh = new Mesh(buildPrimitiveGeometry('box', recordOf(geometry)), buildBoxFaceMaterials(record))
  // The written list goes first, even if it has not six entries and thus gave no materials.
  // Otherwise the face records are asked.
  mesh.receiveShadow = receivesShadow(record.materials ?? faceRecordsOf(record))
  return mesh
}

function buildPrimitiveMesh(record: ObjectRecord, kind: SolidKind): Mesh {
  // This solid wears one material: the record's own if it is an object, else the first object in
  // the list. If there is none, `buildPrimitiveMaterial` gives its yellow default.
  const material = [record.material, ...listOf(record.materials)].find(isRecord)
  const mesh = new Mesh(
    buildPrimitiveGeometry(kind, recordOf(record.geometry)),
    buildPrimitiveMaterial(material),
  )
  mesh.receiveShadow = receivesShadow([material])
  return mesh
}
