/*
 * Builds a tube mesh along a curve through a record's points. The path is turned into a curve
 * first, and if that fails a warning is logged and nothing is added. The curve also decides
 * whether the tube's ends join. The mesh is named, placed and added last.
 */
import { isRecord } from '#contracts/json'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { kindKey, listOf, numeric, recordOf } from '#renderer/scene-engine/basics/values'
import { readPoint } from '#renderer/scene-engine/basics/vectors'
import { addRecordObject, applyRecordPlacement } from '#renderer/scene-engine/builders/placement'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { CatmullRomCurve3, DoubleSide, Mesh, TubeGeometry, Vector3, type Object3D } from 'three'
import { buildSurfaceMaterial } from './surface-materials.ts'

/** A pipe along a curve through the record's points. */
export function createTube(record: ObjectRecord, parent: Object3D) {
  if (!isRecord(record) || !parent) return undefined
  // A path wins over a curve when the record has both.
  const path = recordOf(record.path ?? record.curve)
  const curve = buildRecordCurve(path)
  if (!curve) return sceneLogger.warn('[createTube] invalid path:', record.name)
  const { radius, tubularSegments, radialSegments } = recordOf(record.geometry)
  // Rounds a count down and holds it to a minimum. A pipe needs three sides to enclose anything,
  // so 2 radial segments become 3, and 5.9 become 5.
  const atLeast = (least: number, value: unknown, fallback: number) =>
    Math.max(least, Math.floor(numeric(value) ?? fallback))
  const geometry = new TubeGeometry(
    curve,
    atLeast(2, tubularSegments, 64),
    numeric(radius) ?? numeric(record.radius) ?? 2,
    atLeast(3, radialSegments, 8),
    curve.closed,
  )
  // The inside of an open pipe can be seen, so both sides show even where the record's side isn't
  // a known one.
  const looks = { color: '#67c23a', side: DoubleSide, unknownSide: DoubleSide }
  const mesh = new Mesh(trackDisposable(geometry), buildSurfaceMaterial(record.material, looks))
  mesh.name = String(record.name || 'newTube')
  mesh.castShadow = record.castShadow !== false
  // Set on the caller's own record, so the change outlasts this call.
  record.objType = 'tube'
  return addRecordObject(applyRecordPlacement(mesh, record), record, parent)
}

/** Nothing with fewer than two usable points. */
function buildRecordCurve({ type, points, closed, tension }: ObjectRecord) {
  // Points that can't be read come back empty and are dropped before the count, so two good points
  // among bad ones still make a curve.
  const places = listOf(points)
    .map(readPoint)
    .filter(place => place.length > 0)
    .map(place => new Vector3(...place))
  if (places.length < 2) return undefined
  const isStraight = ['line', 'linear'].includes(kindKey(type))
  // The ends join just for an exact true, and a path of type line stays open even then.
  const curve = new CatmullRomCurve3(places, closed === true && !isStraight, 'centripetal')
  curve.tension = isStraight ? 0 : numeric(tension) || 0.5
  return curve
}
