/*
 * Turns a scene record with a `heatMap` into a mesh under the given parent. The geometry's size
 * picks the kind of mesh and the number of texels, optionsOf translates the record into the mesh
 * builder's options, and add marks the record and places the mesh. A record without heat data
 * yields undefined, and the parent is left untouched.
 */
import { numeric, recordOf } from '#renderer/scene-engine/basics/values'
import { addRecordObject } from '#renderer/scene-engine/builders/placement'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Object3D } from 'three'
import { createHeatPlaneMesh, createHeatVolumeMesh, type HeatMapOptions } from './heat-meshes.ts'
import { planeHeatTextureSize, volumeHeatTextureSize } from './heat-sizes.ts'

/** Records give temperatures, in degrees. */
const TEMPERATURES = { min: 0, max: 35 }

/** The width of the hottest spot, in scene units. */
const SPOT_WIDTH = 80

/** A volume where the geometry has a depth, else a plane. */
export function createHeatMapObject(record: ObjectRecord, parent: Object3D) {
  const volume = sizeOf(record)
  // A record without a heatMap takes this way too, and createHeatMapPlane returns undefined for
  // it.
  if (!record.heatMap || volume.depth <= 0) return createHeatMapPlane(record, parent)
  const textureSize = volumeHeatTextureSize(volume.width, volume.height, volume.depth)
  return add(createHeatVolumeMesh({ ...optionsOf(record, textureSize), volume }), record, parent)
}

function createHeatMapPlane(record: ObjectRecord, parent: Object3D) {
  if (!record.heatMap) return undefined
  const plane = sizeOf(record)
  const textureSize = planeHeatTextureSize(plane.width, plane.height)
  return add(createHeatPlaneMesh({ ...optionsOf(record, textureSize), plane }), record, parent)
}

/**
 * A missing depth becomes 0 here, not 1 as for the other sides, since 0 is what selects a plane.
 */
function sizeOf({ geometry }: ObjectRecord) {
  const { width, height, depth } = recordOf(geometry)
  return { width: numeric(width) ?? 1, height: numeric(height) ?? 1, depth: numeric(depth) ?? 0 }
}

function optionsOf(record: ObjectRecord, textureSize: { width: number; height: number }): HeatMapOptions {
  // With the fixed range, 17.5 has an amplitude of 0.5, 35 and more count as 1, and 0 or less
  // leaves no spot. No coordinateMode is set, so points are lengths from the corner.
  return {
    textureSize,
    points: record.heatMap,
    valueKey: 'temperature',
    valueRange: TEMPERATURES,
    sigmaScaleWithValue: true,
    sigmaBasePixels: (SPOT_WIDTH * textureSize.width) / Math.max(sizeOf(record).width, 1e-6),
    transform: record,
    material: record.material,
    volumeRender: record.volumeRender,
    userDataObjJson: record,
  }
}

function add(mesh: Object3D, record: ObjectRecord, parent: Object3D) {
  // The caller's record itself is changed, before addRecordObject gets it.
  record.objType = 'heatMap'
  return addRecordObject(mesh, record, parent)
}
