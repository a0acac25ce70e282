import { isRecord, type JsonRecord } from '#contracts/json'
import { kindKey, listOf } from '#renderer/scene-engine/basics/values'
import { applyRecordTransform, applyRecordVisibility } from '#renderer/scene-engine/builders/placement'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Object3D } from 'three'
import { applyMaterialPatch, type PatchLookOptions } from './material-patch.ts'
import { STRUCTURAL_KEYS } from './patch-paths.ts'

type Applier = {
  place?(object: Object3D, record: ObjectRecord): void
  /** For an object that is more than one mesh. */
  paint?(object: Object3D, material: JsonRecord, options: PatchLookOptions): { pending?: Promise<unknown> }
  /** Fields whose change shows only when the object is built anew; true for all that aren't applied to any object. */
  madeFrom?: true | string[]
}

/** These are applied to the live object, whatever it is. */
const LIVE_KEYS = new Set(
  `halvixId refName name position rotation scale visible castShadow receiveShadow events animations
  animationMode userData`.split(/\s+/),
)

const appliers = new Map<string, Applier>()

/** For kinds that must be built anew, or whose transform is more than the record's position, rotation and scale. */
export function addRecordAppliers(rows: Record<string, Applier>) {
  for (const [objType, applier] of Object.entries(rows)) appliers.set(kindKey(objType), applier)
}

const applierOf = (record: ObjectRecord): Applier => appliers.get(kindOf(record)) ?? {}

/** Whether a change to this field of the record shows only when the object is built anew. */
export function needsRebuild(record: ObjectRecord, key: string) {
  const { madeFrom } = applierOf(record)
  return (
    STRUCTURAL_KEYS.has(key) || (madeFrom === true ? !LIVE_KEYS.has(key) : madeFrom?.includes(key) === true)
  )
}

/** Brings a live object in line with its whole record. `pending` is a picture on its way. */
export function applyRecordToObject(object: Object3D, record: ObjectRecord, options: PatchLookOptions = {}) {
  const { name, castShadow, receiveShadow, material, materials } = record
  const { place = applyRecordTransform, paint = applyMaterialPatch, madeFrom } = applierOf(record)
  place(object, record)
  applyRecordVisibility(object, record)
  if (typeof name === 'string') object.name = name
  if (typeof castShadow === 'boolean') object.castShadow = castShadow
  if (typeof receiveShadow === 'boolean') object.receiveShadow = receiveShadow
  // a material for each face: one record can't speak for them
  if (listOf(materials).length === 6) return { pending: undefined, skipMaterialPatch: true }
  return isRecord(material) && madeFrom !== true ? paint(object, material, options) : { pending: undefined }
}
