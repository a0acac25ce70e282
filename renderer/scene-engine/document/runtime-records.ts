// The run time's settings can be written as sections of `sceneConfig` or as records in the list.
import { isRecord, type JsonRecord } from '#contracts/json'
import {
  isFilledRecord,
  jsonCopy,
  overlay,
  ownField,
  recordOf,
  recordsOf,
  trimmed,
  without,
} from '#renderer/scene-engine/basics/values'
import { readPosition } from '#renderer/scene-engine/basics/vectors'
import { idOf } from './identities.ts'
import { kindOf } from './record-kinds.ts'
import type { HelpersConfig, ObjectRecord, SceneDocument } from './scene-document.ts'

/**
 * Frozen because the one object is shared as a fallback by several readers.
 */
export const DEFAULT_CAMERA_POSITION = Object.freeze({ x: 0, y: 0, z: 5 })
export const RUNTIME_SECTIONS = ['scene', 'camera', 'renderer', 'controls', 'renderLoop'] as const

/**
 * Governs both the origin tag and the key for repeats, so a kind left out here gets neither.
 */
const KINDS_WITH_ORIGIN = new Set(['camera', 'light', 'controls'])

/**
 * The lights come as a separate argument because the friendly form may take them from worldInfo.
 * Each objType is laid on last, over whatever the section holds.
 */
export function runtimeRecordsOf(config: JsonRecord, lights: unknown) {
  const records: ObjectRecord[] = []
  const add = (objType: string, ...fields: unknown[]) => records.push(overlay(...fields, { objType }))
  const { scene, camera, renderer, controls, renderLoop } = config
  if (isFilledRecord(scene)) add('scene', scene)
  // The key alone is enough: an empty camera section still gives a record at 0, 0, 5. A scene
  // section, by contrast, must have fields.
  if ('camera' in config)
    add('camera', camera, { position: readPosition(recordOf(camera).position, DEFAULT_CAMERA_POSITION) })
  if (isRecord(renderer)) add('renderer', renderer)
  if ('controls' in config) add('controls', controls, { target: readPosition(recordOf(controls).target) })
  for (const light of recordsOf(lights)) add('light', light)
  if (isRecord(renderLoop)) add('renderLoop', renderLoop)
  return records
}

export const tagJsonOrigin = (record: ObjectRecord, jsonOrigin: 'config' | 'list') =>
  KINDS_WITH_ORIGIN.has(kindOf(record)) ? { ...record, jsonOrigin } : record

/** Equal for a record in the list and the section that it repeats; empty where it can't be told. */
export function runtimeRecordKey(record: ObjectRecord) {
  if (!KINDS_WITH_ORIGIN.has(kindOf(record))) return ''
  // The id takes precedence over the name, so a light with both doesn't match a section that gives
  // only the name.
  if (idOf(record)) return `${kindOf(record)}:id:${idOf(record)}`
  return trimmed(record.name) && `${kindOf(record)}:name:${trimmed(record.name)}`
}

/** Moves camera and controls from their older place in `worldInfo` into `sceneConfig`, in place. */
export function liftOlderSections(document: SceneDocument) {
  const config = recordOf(document.sceneConfig)
  const { camera, cameraPosition, orbitControls, controls } = recordOf(document.worldInfo)
  // The config may be a fresh object when the document had none, so it must be attached before
  // anything is written to it.
  document.sceneConfig = config
  if (isRecord(camera) || isRecord(cameraPosition)) {
    // Each layer fills the axes that the one above it lacks. With cameraPosition { x: 9, y: 2 }
    // this gives 9, 2, 5, and a config position of { x: 1 } then makes it 1, 2, 5.
    const older = readPosition(
      cameraPosition,
      readPosition(recordOf(camera).position, DEFAULT_CAMERA_POSITION),
    )
    const position = readPosition(recordOf(config.camera).position, older)
    config.camera = overlay(camera, config.camera, { position })
    document.worldInfo = without(document.worldInfo, 'camera', 'cameraPosition')
  }
  if (isFilledRecord(orbitControls) || isFilledRecord(controls)) {
    // Where both older names are used, controls lies over orbitControls, and the section in
    // sceneConfig lies over both.
    const older = overlay(orbitControls, controls)
    const target = readPosition(recordOf(config.controls).target, readPosition(older.target))
    config.controls = overlay(older, config.controls, { target })
    document.worldInfo = without(document.worldInfo, 'orbitControls', 'controls')
  }
}

export function resolveExplicitLights(config: JsonRecord, world: JsonRecord) {
  // The first value that is an array is taken whole, even when empty; the two lists are never
  // joined.
  const list = [world.lights, config.lights].find(Array.isArray)
  const lights = recordsOf(list)
  const hasExplicitLights = lights.length > 0
  const lightsMeta = {
    lightsKeyPresent: Boolean(list),
    explicitEmpty: Boolean(list) && !hasExplicitLights,
    explicitLights: lights,
    hasExplicitNonEmpty: hasExplicitLights,
  }
  return { lights, hasExplicitLights, lightsMeta }
}

export function resolveHelpersConfig(config: JsonRecord, world: JsonRecord) {
  const helpers: HelpersConfig = {}
  for (const name of ['grid', 'axes'] as const) {
    // The first of the four places that holds a record wins, and its settings aren't merged with
    // the others. A bare true is no record, so it is passed over.
    const settings = [
      ownField(config.helpers, name),
      ownField(world.helpers, name),
      config[`${name}Helper`],
      world[`${name}Helper`],
    ].find(isRecord)
    if (settings) helpers[name] = jsonCopy(settings)
  }
  return isFilledRecord(helpers) ? helpers : null
}
