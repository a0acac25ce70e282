// Flat plates and solids cut from an outline, and meshes given as lists of numbers.
import { isRecord } from '#contracts/json'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import {
  kindKey,
  numeric,
  recordOf,
  trimmed,
  without,
  withoutUndefined,
} from '#renderer/scene-engine/basics/values'
import {
  addRecordObject,
  applyRecordTransform,
  applyRecordVisibility,
} from '#renderer/scene-engine/builders/placement'
import type { DeployContext, RecordBuilder } from '#renderer/scene-engine/deploy/deploy-context'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { createTexturedPlane } from '#renderer/scene-engine/complete/textures/textured-objects'
import {
  DoubleSide,
  ExtrudeGeometry,
  FrontSide,
  Mesh,
  ShapeGeometry,
  type BufferGeometry,
  type Object3D,
} from 'three'
import { buildShape, outlineOf, validateShapeContour } from './contours.ts'
import { buildBufferGeometry } from './raw-geometry.ts'
import { buildSurfaceMaterial } from './surface-materials.ts'

/**
 * In radians this is 90 degrees, a quarter of a full circle.
 */
const HALF_TURN = Math.PI / 2

/** Turns of an outline, which is written in the XY plane. */
const LAID_PARALLEL = new Map<string, [x: number, y: number]>([
  ['xz', [-HALF_TURN, 0]],
  ['yz', [0, HALF_TURN]],
])

/**
 * Null means that nothing was added to the parent.
 */
export function createShapePlane(record: ObjectRecord, parent: Object3D) {
  const shape = checkedShape(record, parent, '[shapePlane]')
  if (!shape) return null
  const geometry = new ShapeGeometry(shape, segmentsOf(record.curveSegments))
  // A plate has no thickness and would vanish from behind, so both sides show where the record
  // names none.
  const material = buildSurfaceMaterial(record.material, { color: '#cccccc', side: DoubleSide })
  return place(new Mesh(geometry, material), { ...record, objType: record.objType || 'shapePlane' }, parent)
}

export function createShapeExtrude(record: ObjectRecord, parent: Object3D) {
  const shape = checkedShape(record, parent, '[shapeExtrude]')
  if (!shape) return null
  // The settings may stand on the record or beside its outline. Those on the record win as a
  // whole, and the two are not merged.
  const { depth, bevelEnabled, bevelThickness, bevelSize, curveSegments } = recordOf(
    record.extrude ?? outlineOf(record).extrude,
  )
  // The bevel is passed as an explicit false unless the record says true, because three.js bevels
  // when the option is left out.
  const geometry = new ExtrudeGeometry(shape, {
    depth: numeric(depth) ?? 1,
    bevelEnabled: bevelEnabled === true,
    bevelThickness: numeric(bevelThickness) ?? 1,
    bevelSize: numeric(bevelSize) ?? 1,
    curveSegments: segmentsOf(curveSegments),
  })
  // The record's side is dropped, so a solid shows its front faces whatever is written there. A
  // type of 'basic' is overruled too, which keeps the solid shaded by light.
  const material = buildSurfaceMaterial(without(record.material, 'side'), { color: '#dcdfe6', onlyLit: true })
  return place(new Mesh(geometry, material), { ...record, objType: record.objType || 'shapeExtrude' }, parent)
}

/**
 * Checks the record and parent itself, since a raw mesh doesn't pass through checkedShape. A
 * refused geometry is logged with its code, and nothing is added.
 */
export function createBufferMesh(record: ObjectRecord, parent: Object3D) {
  if (!isRecord(record) || !parent) return null
  const { geometry, code, error } = buildBufferGeometry(record)
  if (!geometry) {
    sceneLogger.warn('[bufferMesh]', code, error, record.name ?? '')
    return null
  }
  const material = buildSurfaceMaterial(record.material, { color: '#cccccc', side: FrontSide })
  return place(new Mesh(geometry, material), record, parent)
}

/** Becomes a plane, a raw mesh or a shape, by its `planeKind`. */
export const createIrregularPlane: RecordBuilder = (record, parent, context) => {
  // Whatever isn't csg, mesh or rect ends as a shape plane, a missing kind included.
  const kind = kindKey(record.planeKind)
  if (kind === 'csg')
    return refuse('[irregularPlane] planeKind csg is not implemented; use shape.holes or lab roadmap')
  if (kind === 'mesh') return createBufferMesh({ ...record, objType: 'bufferMesh' }, parent)
  return kind === 'rect'
    ? rectangle(record, parent, context)
    : createShapePlane({ ...record, objType: 'shapePlane' }, parent)
}

/**
 * Sorts by `geometryKind` much as createIrregularPlane does by `planeKind`, but has no rectangle
 * and falls back to an extruded solid.
 */
export const createIrregularGeometry: RecordBuilder = (record, parent) => {
  const kind = kindKey(record.geometryKind)
  if (kind === 'csg')
    return refuse('[irregularGeometry] geometryKind csg is not implemented; see lab roadmap')
  if (kind === 'mesh') return createBufferMesh({ ...record, objType: 'bufferMesh' }, parent)
  return createShapeExtrude({ ...record, objType: 'shapeExtrude' }, parent)
}

function rectangle(record: ObjectRecord, parent: Object3D, context: DeployContext) {
  const { width, height } = record
  // A geometry record is taken whole, and the width and height beside it then count for nothing.
  // Without one, a size that isn't given is left out altogether and not passed on as undefined.
  const geometry = isRecord(record.geometry) ? record.geometry : withoutUndefined({ width, height })
  return createTexturedPlane({ ...record, objType: 'plane', geometry }, parent, context)
}

/**
 * The outline is validated before a shape is made from it. A contour can be accepted and still be
 * warned about: a bow tie with selfIntersect set to 'warn' is logged and built, while by default
 * it is logged and yields undefined.
 */
function checkedShape(record: ObjectRecord, parent: Object3D, tag: string) {
  if (!isRecord(record) || !parent) return undefined
  const outline = outlineOf(record)
  const { ok, warn, code } = validateShapeContour(outline, record)
  if (!ok || warn) sceneLogger.warn(tag, code, record.name ?? '')
  return ok ? buildShape(outline) : undefined
}

/** A builder that has said why it builds nothing has taken the record all the same. */
function refuse(problem: string) {
  sceneLogger.warn(problem)
  return null
}

/**
 * The last step for plates, solids and raw meshes. The material was tracked when
 * buildSurfaceMaterial made it, so the geometry is what remains to be registered here.
 */
function place(mesh: Mesh<BufferGeometry>, record: ObjectRecord, parent: Object3D) {
  trackDisposable(mesh.geometry)
  placeOutline(mesh, record)
  applyRecordVisibility(mesh, record)
  // A blank name leaves the mesh unnamed. Any other is kept as written, with the spaces around it.
  if (trimmed(record.name)) mesh.name = String(record.name)
  // Shadows are cast unless the record says exactly false, so null or 0 leaves them on.
  mesh.castShadow = record.castShadow !== false
  return addRecordObject(mesh, record, parent)
}

/** Only a record without a rotation is laid parallel to something. */
export function placeOutline(mesh: Object3D, record: ObjectRecord) {
  applyRecordTransform(mesh, record)
  const [x, y] = LAID_PARALLEL.get(kindKey(record.parallelTo)) ?? [0, 0]
  // Has to follow applyRecordTransform, because it overwrites the rotation. The test is for the
  // key, so even a rotation of undefined keeps the mesh from being laid down. Without the key,
  // parallelTo 'XZ' sets x to minus 90 degrees, and an unknown value sets no turn at all.
  if (!('rotation' in record)) mesh.rotation.set(x, y, 0)
}

/**
 * Rounds down and never goes below 1: 0.5 gives 1, 7.9 gives 7, and a missing value gives 12.
 */
const segmentsOf = (value: unknown) => Math.max(1, Math.floor(numeric(value) ?? 12))
