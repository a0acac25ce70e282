import { applyRecordPlacement } from '#renderer/scene-engine/builders/placement'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { Group, Quaternion, type Object3D } from 'three'

const parentTurn = new Quaternion()

/**
 * Keeps what `text` draws parallel to the screen, whichever camera draws it, by turning `holder`.
 * The hook is the text's own: a group is never drawn.
 */
export function faceCamera(text: Object3D, holder: Object3D = text) {
  const before = text.onBeforeRender
  text.onBeforeRender = function (renderer, scene, camera, ...rest) {
    before.call(this, renderer, scene, camera, ...rest)
    camera.getWorldQuaternion(holder.quaternion)
    if (holder.parent) holder.quaternion.premultiply(holder.parent.getWorldQuaternion(parentTurn).invert())
    holder.updateWorldMatrix(false, true)
  }
}

/** A group with the record's placement that faces the camera, around the text. */
export function wrapTextBillboard(text: Object3D, record: ObjectRecord, name: string) {
  const group = applyRecordPlacement(new Group(), record)
  group.name = name
  text.position.set(0, 0, 0)
  text.rotation.set(0, 0, 0)
  text.scale.setScalar(1)
  group.add(text)
  faceCamera(text, group)
  return group
}
