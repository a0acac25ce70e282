/*
 * Turns a record into a three.js cloud of points under a given parent. The positions are settled
 * first, because their number decides whether there is a cloud at all and how many colours it
 * needs. Geometry and material follow, then the placement, and only after that the motion and the
 * picture, both reached through the context of the parent. Where nothing can be drawn the result
 * is undefined.
 */
import { isRecord } from '#contracts/json'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { kindKey, numeric, recordOf, withoutUndefined } from '#renderer/scene-engine/basics/values'
import { readColor } from '#renderer/scene-engine/builders/colors'
import { addRecordObject, applyRecordPlacement } from '#renderer/scene-engine/builders/placement'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import { namedPictureOf } from '#renderer/scene-engine/complete/shapes/named-pictures'
import { showRecordTexture } from '#renderer/scene-engine/complete/textures/record-textures'
import {
  AdditiveBlending,
  BufferAttribute,
  BufferGeometry,
  MultiplyBlending,
  NormalBlending,
  Points,
  PointsMaterial,
  SubtractiveBlending,
  type Blending,
  type Object3D,
} from 'three'
import { resolvePointColors, resolvePointPositions } from './point-positions.ts'

const BLENDINGS = new Map<string, Blending>([
  ['additive', AdditiveBlending],
  ['subtractive', SubtractiveBlending],
  ['multiply', MultiplyBlending],
])

/**
 * Unknown or missing names blend normally.
 */
export const readBlending = (value: unknown) => BLENDINGS.get(kindKey(value)) ?? NormalBlending

/** A cloud of points, listed by the record or scattered. */
export function createPointsObject(record: ObjectRecord, parent: Object3D) {
  if (!isRecord(record) || !parent) return undefined
  const positions = resolvePointPositions(record)
  const count = positions.length / 3
  // The logger's call is the return value here, so callers get no object and must allow for that.
  if (count === 0) return sceneLogger.warn('[createPoints] no valid positions or count:', record.name)
  const colors = resolvePointColors(record, count)
  const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(positions, 3))
  if (colors) geometry.setAttribute('color', new BufferAttribute(colors, 3))
  // With vertex colours on, the library multiplies them by the material's colour, so a tinted
  // material also tints the listed colours.
  const material = createPointsMaterial(record, colors !== null)
  const points = new Points(trackDisposable(geometry), trackDisposable(material))
  points.name = String(record.name || 'newPoints')
  // Written into the caller's own record, before the record is handed on with the object.
  record.objType = 'points'
  addRecordObject(applyRecordPlacement(points, record), record, parent)

  const context = completeContext(parent)
  // Comes after the placement because an update drops clouds that have no parent. The picture is
  // asked for afterwards, so a scroll may start without a map.
  context.pointsMotion.setupPointsMotion(points, record)
  showRecordTexture(namedPictureOf(recordOf(record.material)), [material], {
    runtimeScope: context,
    complaint: '[createPoints] texture load failed:',
    looks: { transparent: true, depthWrite: false },
  })
  return points
}

function createPointsMaterial({ material }: ObjectRecord, vertexColors: boolean) {
  const { size, sizeAttenuation, transparent, opacity, depthWrite, blending, color } = recordOf(material)
  // The library warns about parameters that are undefined, so a colour that is not given has to be
  // left out. Size is in world units unless sizeAttenuation is false, then in pixels. Without a
  // depthWrite of its own, a cloud writes depth unless `transparent` is true.
  return new PointsMaterial(
    withoutUndefined({
      vertexColors,
      size: numeric(size) ?? 4,
      sizeAttenuation: sizeAttenuation !== false,
      transparent: Boolean(transparent),
      opacity: numeric(opacity) ?? 1,
      depthWrite: Boolean(depthWrite ?? transparent !== true),
      blending: readBlending(blending),
      color: readColor(color),
      // the library blends these two in premultiplied colours only
      premultipliedAlpha: ['subtractive', 'multiply'].includes(kindKey(blending)),
    }),
  )
}
