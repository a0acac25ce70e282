/*
 * Puts a built object where its record says and then hands it to its parent. Position, rotation,
 * scale and visibility are taken from the record first. A second step ties the record to the
 * object, adds the object to the parent and registers it there. The two are apart, so that a
 * builder can still work on a placed object before it joins the scene.
 */
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { readPosition, readRotation, readScale } from '#renderer/scene-engine/basics/vectors'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { attachRecordToObject } from '#renderer/scene-engine/scope/attached-record'
import { registerObject } from '#renderer/scene-engine/scope/live-objects'
import { materialsOf } from '#renderer/scene-engine/scope/object-trees'
import type { Object3D } from 'three'

export function applyRecordTransform(object: Object3D, record: ObjectRecord) {
  const { x, y, z } = readRotation(record.rotation)
  object.position.copy(readPosition(record.position))
  object.rotation.set(x, y, z)
  object.scale.copy(readScale(record.scale))
}

export function applyRecordVisibility(object: Object3D, { visible }: ObjectRecord) {
  // Only a real boolean counts. A missing or textual `visible` leaves the object and its materials
  // as they were built.
  if (typeof visible !== 'boolean') return
  object.visible = visible
  for (const material of materialsOf(object)) material.visible = visible
}

export function applyRecordPlacement<T extends Object3D>(object: T, record: ObjectRecord) {
  applyRecordTransform(object, record)
  applyRecordVisibility(object, record)
  return object
}

/** The last step of every builder. The object joins its parent's scope. */
export function addRecordObject<T extends Object3D>(object: T, record: ObjectRecord, parent: Object3D) {
  attachRecordToObject(trackDisposable(object), record)
  parent.add(object)
  return registerObject(object, record, {}, parent)
}
