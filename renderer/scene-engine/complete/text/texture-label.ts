/*
 * Draws a label's text on a canvas and shows it in the scene, on a plane or, for a billboard, on a
 * sprite. layOut works out the canvas in pixels, and the size in scene units follows from the
 * canvas's proportions. A plane gets that size in its geometry, while a sprite can only get it
 * through its scale, which is why sprites are placed by applyTextTransform.
 */
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { clamp, finite, numeric, recordOf, trimmed } from '#renderer/scene-engine/basics/values'
import { readPosition } from '#renderer/scene-engine/basics/vectors'
import {
  addRecordObject,
  applyRecordPlacement,
  applyRecordVisibility,
} from '#renderer/scene-engine/builders/placement'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import {
  DoubleSide,
  FrontSide,
  Mesh,
  MeshBasicMaterial,
  PlaneGeometry,
  Sprite,
  SpriteMaterial,
  type Object3D,
} from 'three'
import { drawCanvasText, measureWidth } from './canvas-text.ts'
import { normalizeTextLabelOptions, type LabelOptions } from './label-options.ts'

/** Draws the text on a plane, or on a sprite that faces the camera. The other modes fall back to it. */
export function createTextureLabel(parent: Object3D, record: ObjectRecord) {
  const options = normalizeTextLabelOptions(record)
  const { texture, billboard, maxWidth } = options
  const canvas = layOut(options)
  const { backgroundColor, devicePixelRatio } = texture
  // The order of the spreads matters: the computed size, font, padding and line height replace
  // fields of the same name in the record's texture settings. A devicePixelRatio that is given
  // comes last and is raised to at least 1.
  const map = drawCanvasText(
    {
      ...texture,
      ...canvas,
      str: options.content,
      fillStyle: options.color,
      textBaseline: 'top',
      textAlign: options.align,
      backgroundColor: backgroundColor ?? 'transparent',
      ...(devicePixelRatio != null && { devicePixelRatio: Math.max(1, numeric(devicePixelRatio) ?? 1) }),
    },
    parent,
  )
  // maxWidth is the width of the plane itself here, so a short text doesn't make it narrower.
  const width = maxWidth ?? clamp(numeric(texture.planeWidth) ?? 2, 0.1, 512)
  // Keeps the canvas's proportions: 256 by 64 pixels at a width of 2 gives a height of 0.5. The
  // canvas width can round to 0, for example from a canvasWidth of 0.4, hence the least divisor of
  // 1.
  const height = (width * canvas.height) / Math.max(1, canvas.width)
  const look = {
    map,
    transparent: true,
    depthWrite: texture.depthWrite === true,
    depthTest: texture.depthTest !== false,
  }
  const label = billboard ? sprite() : plane()
  label.name = options.name
  return addRecordObject(label, { ...record, objType: 'text', mode: 'texture' }, parent)

  function sprite() {
    const sprite = new Sprite(trackDisposable(new SpriteMaterial(look)))
    // Must be set before applyTextTransform, which falls back to it where the record gives no x or
    // y scale. It stays on the sprite for later calls.
    sprite.userData.labelSize = { x: width, y: height }
    applyTextTransform(sprite, record)
    applyRecordVisibility(sprite, record)
    return sprite
  }
  function plane() {
    const side = texture.doubleSided === false ? FrontSide : DoubleSide
    const mesh = new Mesh(
      trackDisposable(new PlaneGeometry(width, height)),
      trackDisposable(new MeshBasicMaterial({ ...look, side })),
    )
    mesh.renderOrder = clamp(numeric(texture.renderOrder) ?? 0, -1000, 1000)
    return applyRecordPlacement(mesh, record)
  }
}

/** A sprite's size is its scale, unless the record gives one. */
export function applyTextTransform(object: Object3D, record: ObjectRecord) {
  if (!(object instanceof Sprite)) return void applyRecordPlacement(object, record)
  const { x, y, z, scaleX, scaleY, scaleZ } = recordOf(record.scale)
  const size = recordOf(object.userData.labelSize)
  object.position.copy(readPosition(record.position))
  // The record's scale replaces the label's size instead of multiplying it. A label of 2 by 0.5
  // with a scale of { x: 3 } becomes 3 by 0.5. scaleX wins over x, and so on for the other axes.
  object.scale.set(
    numeric(scaleX) ?? numeric(x) ?? Number(size.x),
    numeric(scaleY) ?? numeric(y) ?? Number(size.y),
    numeric(scaleZ) ?? numeric(z) ?? 1,
  )
}

/** Font and size of the canvas, in pixels. */
function layOut({ texture, content, fontSize, fontFamily, lineHeight }: LabelOptions) {
  const style = recordOf(texture.textStyle)
  const least = clamp(numeric(style.minFontPx) ?? 10, 6, 120)
  // Using least as the lower bound keeps the range from inverting: a minFontPx of 100 with the
  // default maximum of 72 gives 100 for both.
  const most = clamp(numeric(style.maxFontPx) ?? 72, least, 160)
  // Without fontSizePx, the label's fontSize is taken as a number of pixels, so its default of
  // 0.25 is raised to the minimum of 10.
  const wanted = style.fontSizePx == null ? fontSize : (numeric(style.fontSizePx) ?? 14)
  const pixels = clamp(wanted, least, most)
  const padding = clamp(numeric(texture.padding) ?? 8, 0, 64)
  const lines = content.split(/\r\n|\n/)
  const longest = Math.max(...lines.map(line => line.length), 1)
  const fixedWidth = finite(texture.canvasWidth) ?? 0
  const fixedHeight = finite(texture.canvasHeight) ?? 0
  // A fixed size needs both sides; with only one given, both are estimated from the text.
  const isFixed = fixedWidth > 0 && fixedHeight > 0
  const perCharacter = style.autoFit === true ? 0.62 : 0.65
  const font = `${pixels}px ${trimmed(style.fontFamily) || fontFamily}`
  // Chinese is wider than the estimate for Latin, and would be cut
  const widest = Math.max(longest * pixels * perCharacter, measureWidth(lines, font) + 1)
  // Padding counts on both sides before the limits apply. Three lines at 20 pixels with a padding
  // of 8 need 3 * 20 * 1.3 + 16 = 94 pixels of height.
  const fitting = (length: number, floor: number, ceiling: number) =>
    Math.round(clamp(length + 2 * padding, floor, ceiling))
  return {
    width: isFixed ? Math.round(fixedWidth) : fitting(widest, 64, 2048),
    height: isFixed ? Math.round(fixedHeight) : fitting(lines.length * pixels * 1.3, 32, 1024),
    font,
    padding,
    lineHeight:
      lineHeight === undefined
        ? Math.max(Math.round(pixels * 1.2), pixels + 2)
        : Math.max(8, Math.round(pixels * lineHeight)),
  }
}
