/*
 * Reads a loosely written material record into a tracked basic or standard material, with the
 * caller's defaults filling what the record leaves out.
 */
import type { JsonRecord } from '#contracts/json'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { kindKey, numeric, recordOf } from '#renderer/scene-engine/basics/values'
import { readColor } from '#renderer/scene-engine/builders/colors'
import { readSide } from '#renderer/scene-engine/builders/solid-materials'
import { FrontSide, MeshBasicMaterial, MeshStandardMaterial, type Side } from 'three'

type SurfaceDefaults = {
  color: string
  /** Where the record names no side. */
  side?: Side
  /** Where the record names one that there isn't. */
  unknownSide?: Side
  /**
   * Overrules a record that asks for the 'basic' type, which ignores lights.
   */
  onlyLit?: boolean
}

/** Of shapes, raw meshes and tubes. */
export function buildSurfaceMaterial(
  written: unknown,
  { color, side = FrontSide, unknownSide = FrontSide, onlyLit = false }: SurfaceDefaults,
) {
  const fields: JsonRecord = recordOf(written)
  const opacity = numeric(fields.opacity) ?? 1
  // Transparency follows from the opacity unless it is written: an opacity of 0.4 alone makes the
  // material transparent, while an explicit false keeps it opaque.
  const looks = {
    color: readColor(fields.color) ?? color,
    opacity,
    transparent: Boolean(fields.transparent ?? opacity < 1),
    side: readSide(fields.side) ?? (kindKey(fields.side) ? unknownSide : side),
  }
  if (kindKey(fields.type) === 'basic' && !onlyLit) return trackDisposable(new MeshBasicMaterial(looks))
  // Kept apart from the shared looks because a basic material has neither property, and three.js
  // warns about unknown ones.
  const physical = {
    metalness: numeric(fields.metalness) ?? 0.1,
    roughness: numeric(fields.roughness) ?? 0.6,
  }
  return trackDisposable(new MeshStandardMaterial({ ...looks, ...physical }))
}
