/*
 * Turns a panel record into a three object, either a sprite, a plane or a box, with the drawn
 * texture on its face. The record is normalized twice: in place for the document, and as a copy
 * whose size the drawing may change. The object is built from the copy, while its placement,
 * visibility and registration come from the record itself. Since the drawing is awaited, the scene
 * is checked again before anything is built or added.
 */
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { finite, jsonCopy, withoutUndefined } from '#renderer/scene-engine/basics/values'
import { readColor } from '#renderer/scene-engine/builders/colors'
import { applyRecordTransform } from '#renderer/scene-engine/builders/placement'
import { readSide } from '#renderer/scene-engine/builders/solid-materials'
import { ensureHalvixId } from '#renderer/scene-engine/document/identities'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { attachRecordToObject } from '#renderer/scene-engine/scope/attached-record'
import { registerObject } from '#renderer/scene-engine/scope/live-objects'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import {
  getActiveEventListenerManager,
  getActiveEventSceneToken,
} from '#renderer/scene-engine/complete/services/event-manager-slot'
import {
  BoxGeometry,
  DoubleSide,
  FrontSide,
  Mesh,
  MeshStandardMaterial,
  PlaneGeometry,
  Sprite,
  SpriteMaterial,
  type Object3D,
  type Texture,
} from 'three'
import { registerInfoPanelDismiss, setInfoPanelVisibility } from './dismissal.ts'
import { createPanelTexture } from './face-texture.ts'
import { normalizeInfoPanelRecord, type PanelRecord } from './panel-record.ts'

type DeployOptions = { addToScene?: boolean; parent?: Object3D }

/** A board in the scene with a text, a picture or HTML on its face. */
export async function deployInfoPanel(parent: Object3D, record: ObjectRecord, options: DeployOptions = {}) {
  ensureHalvixId(normalizeInfoPanelRecord(record))
  const context = completeContext(parent)
  // the content changes the panel's size, which mustn't add up when the record is built again
  const drawn = normalizeInfoPanelRecord(jsonCopy(record))
  const texture = await createPanelTexture(drawn, context)
  // The scene may have been disposed during the wait. The texture is then released and the result
  // is undefined, so a caller can't count on getting a panel.
  if (context.disposed) return void texture.dispose()
  const panel = trackDisposable(buildPanel(drawn, texture))
  panel.name = drawn.name
  placeInfoPanel(panel, record)
  setInfoPanelVisibility(panel, record.visible !== false, { applyToSubtree: false })
  attachRecordToObject(panel, record)
  // `options.parent` changes only where the panel hangs; the context still comes from `parent`.
  if (options.addToScene !== false) (options.parent ?? parent).add(panel)
  registerObject(panel, record, { recursive: false }, context)
  const manager = getActiveEventListenerManager(context)
  if (manager)
    registerInfoPanelDismiss(panel, {
      manager,
      sceneToken: getActiveEventSceneToken(context),
      runtimeScope: context,
    })
  return panel
}

/** A sprite's scale is its size. */
export function placeInfoPanel(object: Object3D, record: ObjectRecord) {
  // A clone, because the transform works on the same scale object. Without putting it back, a 3 by
  // 10 sprite would take the record's scale, 1 by default, as its size.
  const size = object.scale.clone()
  applyRecordTransform(object, record)
  if (object instanceof Sprite) object.scale.copy(size)
}

function buildPanel(record: PanelRecord, map: Texture) {
  const { panelBoxType, panelWidth, panelHeight, panelDepth } = record
  const surface = textured(record, map)
  if (panelBoxType === 'sprite') {
    // Sprites are unlit, and SpriteMaterial has no such properties.
    const { metalness, roughness, ...fields } = surface
    const sprite = new Sprite(trackDisposable(new SpriteMaterial(fields)))
    sprite.scale.set(panelWidth, panelHeight, 1)
    return sprite
  }
  const face = trackDisposable(new MeshStandardMaterial(surface))
  if (panelBoxType === 'plane') {
    const side = record.panel.material.side
    // No side given shows both; a side that can't be read shows only the front.
    face.side = side ? (readSide(side) ?? FrontSide) : DoubleSide
    return new Mesh(trackDisposable(new PlaneGeometry(panelWidth, panelHeight)), face)
  }
  const geometry = trackDisposable(new BoxGeometry(panelWidth, panelHeight, panelDepth))
  // All six sides share one material, so a change to it shows on each of them.
  if (record.textFace === 'full') return new Mesh(geometry, Array(6).fill(face))
  const { metalness, roughness } = surface
  const { transparent, opacity } = record
  const plain = trackDisposable(
    new MeshStandardMaterial(
      withoutUndefined({
        ...{ color: '#ffffff', alphaTest: 0.1, transparent: Boolean(transparent), opacity },
        ...{ metalness, roughness },
      }),
    ),
  )
  // the front is the fifth side
  return new Mesh(geometry, [plain, plain, plain, plain, face, plain])
}

function textured(record: PanelRecord, map: Texture) {
  const { type, backColor, borderRadius, opacity, panel } = record
  // A material's colour multiplies its map. White leaves the drawn pixels as they are, while a
  // picture without rounded corners is tinted by `backColor`.
  const isUntinted = type === 'text' || type === 'html' || borderRadius > 0
  const tint = !backColor || backColor === 'none' ? '#fff' : readColor(backColor)
  // An opacity below 1 turns blending on even where the material doesn't apply it. With the
  // default 0.85 and no `opacityByPanel`, the face is transparent with opacity 1, so only the
  // texture's own alpha shows.
  return withoutUndefined({
    color: isUntinted ? '#ffffff' : (tint ?? '#fff'),
    map,
    alphaTest: 0.1,
    transparent: record.transparent === true || opacity < 1 || borderRadius > 0,
    opacity: record.opacityByPanel === true ? opacity : 1,
    metalness: finite(panel.material.metalness),
    roughness: finite(panel.material.roughness),
  })
}
