/*
 * Builds a label as extruded three.js geometry from a font in JSON form. The font is loaded first,
 * then the geometry is shifted so that the anchor lies at its origin, and only then is the mesh
 * placed by the record and added to the parent. Null means no font address, a failed download or a
 * scope that was disposed of meanwhile; the first two are logged. Other errors reach the caller.
 */
import { normalizeAssetUrl } from '#renderer/scene-engine/assets/asset-urls'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { sharedLoadingManager } from '#renderer/scene-engine/complete/assets/loading-status'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { clamp, numeric, trimmed } from '#renderer/scene-engine/basics/values'
import { addRecordObject, applyRecordPlacement } from '#renderer/scene-engine/builders/placement'
import { idOf } from '#renderer/scene-engine/document/identities'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import { DoubleSide, Mesh, MeshStandardMaterial, type Object3D } from 'three'
import { faceCamera } from './billboard.ts'
import { normalizeTextLabelOptions } from './label-options.ts'

/** Solid letters from a font in the library's glyph format; null where the font can't be had. */
export async function createMeshText(parent: Object3D, record: ObjectRecord) {
  const { mesh: settings, ...options } = normalizeTextLabelOptions(record)
  const url = trimmed(settings.fontJsonUrl)
  if (!url) {
    const name = trimmed(record.name) || idOf(record)
    sceneLogger.warn('[createMeshText] mode=mesh requires mesh.fontJsonUrl, skipped:', name)
    return null
  }
  // Imported here so that the addons load only for a label that has a font address.
  const [{ FontLoader }, { TextGeometry }] = await Promise.all([
    import('three/addons/loaders/FontLoader.js'),
    import('three/addons/geometries/TextGeometry.js'),
  ])
  const loader = new FontLoader(sharedLoadingManager)
  // The handler returns nothing, so a failed download leaves font undefined and ends in the null
  // below instead of a throw.
  const font = await loader.loadAsync(normalizeAssetUrl(url)).catch(error => {
    sceneLogger.warn('[createMeshText] font failed to load:', url, error)
  })
  // The scope can be disposed of during the awaits above. Leaving now, before geometry and
  // material exist, means there is nothing to free.
  if (!font || completeContext(parent).disposed) return null

  const within = (value: unknown, fallback: number, least: number, most: number) =>
    clamp(numeric(value) ?? fallback, least, most)
  const geometry = trackDisposable(
    new TextGeometry(options.content, {
      font,
      size: options.fontSize,
      depth: within(settings.depth, 0.1, 0.001, 32),
      bevelEnabled: settings.bevelEnabled === true,
      bevelThickness: within(settings.bevelThickness, 0.02, 0, 4),
      bevelSize: within(settings.bevelSize, 0.02, 0, 4),
    }),
  )
  geometry.computeBoundingBox()
  const { min, max } = geometry.boundingBox!
  const { x, y } = options.anchor
  // Empty text has an inverted box, from Infinity to -Infinity, and a shift by that would be
  // meaningless. Otherwise a box from 1 to 5 with an anchor x of 0.5 moves by -(1 + 4 * 0.5) = -3
  // and then runs from -2 to 2.
  if (min.x <= max.x) geometry.translate(-(min.x + (max.x - min.x) * x), -(min.y + (max.y - min.y) * y), 0)
  const material = new MeshStandardMaterial({
    color: options.color,
    side: DoubleSide,
    metalness: within(settings.metalness, 0, 0, 1),
    roughness: within(settings.roughness, 0.45, 0, 1),
  })
  const mesh = applyRecordPlacement(new Mesh(geometry, trackDisposable(material)), record)
  mesh.name = options.name
  if (options.billboard) faceCamera(mesh)
  return addRecordObject(mesh, { ...record, objType: 'text', mode: 'mesh' }, parent)
}
