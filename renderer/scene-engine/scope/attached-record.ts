import { isRecord } from '#contracts/json'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Object3D } from 'three'

/** The record itself, no copy: whoever edits a live object's record edits this one. */
export function attachRecordToObject(object: Object3D, record: ObjectRecord) {
  object.userData.objJson = record
}

export function attachedRecordOf({ userData }: Object3D): ObjectRecord | undefined {
  return isRecord(userData.objJson) ? userData.objJson : undefined
}

/** For live references, which `clone()` and `toJSON()` would otherwise try to serialise. */
export function keepInUserData(object: Object3D, key: string, value: unknown) {
  Object.defineProperty(object.userData, key, {
    value,
    configurable: true,
    writable: true,
    enumerable: false,
  })
}
