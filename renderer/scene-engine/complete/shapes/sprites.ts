/*
 * Builds a sprite from a record, places it, adds it to the parent and then asks for its picture.
 * The sprite is returned without waiting for that picture. Position and scale are set by a
 * function of their own, which needs just the object and the record.
 */
import { isRecord } from '#contracts/json'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { numeric, recordOf } from '#renderer/scene-engine/basics/values'
import { readPosition, readScale } from '#renderer/scene-engine/basics/vectors'
import { readColor } from '#renderer/scene-engine/builders/colors'
import { addRecordObject, applyRecordVisibility } from '#renderer/scene-engine/builders/placement'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { Sprite, SpriteMaterial, type Object3D } from 'three'
import { showRecordTexture } from '#renderer/scene-engine/complete/textures/record-textures'
import { namedPictureOf } from './named-pictures.ts'

const DEFAULT_SIZE = 20

/** A picture that always faces the camera. */
export function createSprite(record: ObjectRecord, parent: Object3D) {
  if (!isRecord(record) || !parent) return undefined
  const fields = recordOf(record.material)
  // Unless the record decides, a transparent sprite writes no depth, since its see-through pixels
  // would otherwise hide what is drawn behind them later.
  const material = new SpriteMaterial({
    color: readColor(fields.color) ?? '#ffffff',
    transparent: Boolean(fields.transparent),
    opacity: numeric(fields.opacity) ?? 1,
    depthWrite: Boolean(fields.depthWrite ?? !fields.transparent),
    depthTest: Boolean(fields.depthTest ?? true),
  })
  const sprite = new Sprite(trackDisposable(material))
  sprite.name = String(record.name || 'newSprite')
  // Written into the record itself and not a copy, before the record is handed on to the calls
  // below.
  record.objType = 'sprite'
  placeSprite(sprite, record)
  applyRecordVisibility(sprite, record)
  addRecordObject(sprite, record, parent)
  showRecordTexture(namedPictureOf(fields, record), [material], {
    runtimeScope: parent,
    complaint: '[createSprite] texture load failed:',
    looks: { transparent: true },
  })
  return sprite
}

/** Its size stands in for a scale. */
export function placeSprite(sprite: Object3D, record: ObjectRecord) {
  // The material's size comes before the record's own.
  const size = numeric(recordOf(record.material).size) ?? numeric(record.size) ?? DEFAULT_SIZE
  sprite.position.copy(readPosition(record.position))
  // A scale record wins over the size. Otherwise the size serves as both width and height, so the
  // default gives 20 by 20. Copying needs no more than x, y and z, so a plain object will do.
  sprite.scale.copy(isRecord(record.scale) ? readScale(record.scale) : { x: size, y: size, z: 1 })
}
