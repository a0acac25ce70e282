/*
 * Builds a flat rectangle from a record and adds it to its parent. Sizes and looks are read with
 * fallbacks, so a record without geometry or material still gives a white square of side 1.
 */
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { numeric, recordOf } from '#renderer/scene-engine/basics/values'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import {
  DoubleSide,
  FrontSide,
  Mesh,
  MeshBasicMaterial,
  PlaneGeometry,
  type Object3D,
  type Texture,
} from 'three'
import { readColor } from './colors.ts'
import { addRecordObject, applyRecordPlacement } from './placement.ts'
import { readSide } from './solid-materials.ts'

/** An unlit rectangle: of a colour and seen from the front, or with a picture and seen from both sides. */
export function createPlaneObject(record: ObjectRecord, parent: Object3D, map: Texture | null = null) {
  // The default is written into the record itself, so whoever reads the record later finds a
  // plane. A type already given stays.
  record.objType ??= 'plane'
  const { width, height } = recordOf(record.geometry)
  const { color, transparent, opacity, side, wireframe } = recordOf(record.material)
  const geometry = new PlaneGeometry(numeric(width) ?? 1, numeric(height) ?? 1)
  // White is the neutral fallback: the colour is multiplied with the picture, which white leaves
  // unchanged.
  const material = new MeshBasicMaterial({
    map,
    color: readColor(color) ?? '#ffffff',
    transparent: Boolean(transparent),
    opacity: numeric(opacity) ?? 1,
    side: readSide(side) ?? (map ? DoubleSide : FrontSide),
    wireframe: wireframe === true,
    forceSinglePass: kindOf(record) === 'wind',
  })
  // Geometry and material are tracked here one by one; the mesh itself is tracked when
  // `addRecordObject` takes it over.
  const mesh = new Mesh(trackDisposable(geometry), trackDisposable(material))
  return addRecordObject(applyRecordPlacement(mesh, record), record, parent)
}
