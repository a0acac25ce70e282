/*
 * Estimates the centre and the largest dimension of a scene from its plain records, so no mesh is
 * needed. The walk goes through the named `worldInfo` lists and what is nested in them, and lets
 * each counted record stretch one shared box, which is read at the end. Positions are taken as
 * written: a child's is not shifted by its parent's.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import {
  finite,
  isFilledList,
  kindKey,
  listOf,
  numeric,
  ownField,
  recordOf,
  recordsOf,
} from '#renderer/scene-engine/basics/values'
import { readPosition, type Vector } from '#renderer/scene-engine/basics/vectors'
import type { NormalizeOptions } from '#renderer/scene-engine/document/normalize-options'
import type { ObjectRecord, SceneDocument } from '#renderer/scene-engine/document/scene-document'
import { Box3, Vector3 } from 'three'

export type SceneExtent = { center: Vector; maxDim: number }

const MEASURED_LISTS =
  'boxModelList sphereModelList modelList groupList domainModelList planeList lineList'.split(' ')

/** How large the content roughly is, guessed from the records before anything is built. */
export function computePayloadExtent(
  document: SceneDocument,
  options: NormalizeOptions = {},
): SceneExtent | null {
  const include = recordOf(options.extentInclude)
  const counts = filterOf(include)
  const bounds = new Box3()
  const names = isFilledList(include.listNames) ? include.listNames : MEASURED_LISTS
  for (const name of names) measure(ownField(document.worldInfo, String(name)))
  // The object list is a fallback, measured only when the lists above added no point. If it adds
  // none either, the caller gets null.
  if (bounds.isEmpty()) measure(document.objectList)
  if (bounds.isEmpty()) return null
  const { x, y, z } = bounds.getCenter(new Vector3())
  // The floor keeps the size above zero: a line with a single point measures 0 on every axis and
  // gives 0.001.
  return { center: { x, y, z }, maxDim: Math.max(0.001, ...bounds.getSize(new Vector3())) }

  function measure(list: unknown) {
    // A record that the filter leaves out takes its nested records with it, as the descent happens
    // inside this loop.
    for (const record of recordsOf(list).filter(counts)) {
      for (const corner of cornersOf(record)) bounds.expandByPoint(corner)
      measure(record.boxModelList)
      for (const group of recordsOf(record.subGroup)) measure(group.boxModelList)
      measure(record.subScene)
    }
  }
}

function filterOf(include: JsonRecord) {
  const kinds = new Set(listOf(include.objTypes).map(kindKey))
  const ids = new Set(listOf(include.halvixIds).map(String))
  // Without kinds and ids everything counts. Otherwise one match is enough, by kind or by id, and
  // ids are compared as text, so 7 matches '7'.
  return (record: ObjectRecord) =>
    kinds.size + ids.size === 0 ||
    kinds.has(kindKey(record.objType || record.boxType)) ||
    ids.has(String(record.halvixId))
}

function cornersOf(record: ObjectRecord) {
  const pointAt = (value: unknown) => new Vector3().copy(readPosition(value))
  // Points win over geometry and are not shifted by the record's position.
  if (isFilledList(record.points)) return record.points.map(pointAt)
  if (!isRecord(record.geometry) && !isRecord(record.position)) return []
  const half = sizeOf(record).multiplyScalar(0.5)
  return [pointAt(record.position).sub(half), pointAt(record.position).add(half)]
}

function sizeOf(record: ObjectRecord) {
  const { width, height, depth, length, radius, size, x, y, z } = recordOf(record.geometry)
  // The extent of a sphere is its diameter, and at least 1: radius 3 gives 6 on each axis, radius
  // 0.2 gives 1.
  if ([record.objType, record.boxType].map(kindKey).includes('sphere'))
    return new Vector3().setScalar(2 * Math.max(0.5, numeric(radius || width || height) ?? 8))
  // The first axis skips zeros with `||`, while the other two keep them with `??`. So `{ width:
  // 10, height: 0 }` measures 10 by 0 by 0, and flat things stay flat.
  return new Vector3(
    Math.abs(
      finite(width || radius || size || x || length || depth || height || z || y) ?? (numeric(width) || 24),
    ),
    Math.abs(finite(height ?? depth ?? width ?? length ?? radius) ?? 12),
    Math.abs(finite(depth ?? length ?? height ?? width ?? radius) ?? 36),
  )
}
