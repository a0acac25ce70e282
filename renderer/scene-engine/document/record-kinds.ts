import { isRecord } from '#contracts/json'
import { kindKey, recordOf } from '#renderer/scene-engine/basics/values'
import type { ObjectRecord } from './scene-document.ts'

const SOLIDS = ['box', 'sphere', 'cylinder', 'cone', 'ring', 'torus', 'capsule'] as const
export type SolidKind = (typeof SOLIDS)[number]

const SOLID_NAMES = new Map<string, SolidKind>(
  SOLIDS.flatMap(kind => [[kind, kind] as const, [`${kind}geometry`, kind] as const]),
)

/** These set up the run time and build no object. */
export const RUNTIME_RECORD_TYPES = new Set([
  'scene',
  'camera',
  'renderer',
  'controls',
  'light',
  'renderloop',
])

/** Kinds with a builder of their own: naming a geometry class doesn't make them native. */
const OWN_KINDS = new Set([
  ...RUNTIME_RECORD_TYPES,
  ...`default pass boxhelper group infopanel text css3dpanel line heatmap wind shadersurface particleemitter plane
    points particles sprite tube shapeplane buffermesh irregularplane shapeextrude irregulargeometry instanced
    skinned audio externalmodel domain`.split(/\s+/),
])

const MODEL_FILE_TYPES = new Set('obj gltf glb stl ply fbx usdz usd three halvix object'.split(' '))

export const kindOf = (record: unknown) => (isRecord(record) ? kindKey(record.objType) : '')

export const isRuntimeRecord = (record: unknown) => RUNTIME_RECORD_TYPES.has(kindOf(record))

/** Such a record keeps what its file holds. Any other that has children may become a group. */
export const isModelRecord = (record: ObjectRecord) =>
  Boolean(record.modelPath) && ['', 'externalmodel', 'skinned'].includes(kindOf(record))

/** The solid that the first of these names stands for: "sphere" and "SphereGeometry" are one. */
export const solidNamedBy = (...names: unknown[]) =>
  names.map(name => SOLID_NAMES.get(kindKey(name))).find(Boolean)

export const isPrimitiveObjType = (record: unknown) => SOLID_NAMES.get(kindOf(record)) === kindOf(record)

export const isMarkedNative = (record: ObjectRecord) =>
  kindOf(record) === 'native' || kindKey(record.parseMode) === 'native'

/** Whether a record is written in the rendering library's own terms. */
export function isNativeRecord(record: ObjectRecord) {
  const kind = kindOf(record)
  if (isMarkedNative(record) || kind === 'roundedbox') return true
  if (OWN_KINDS.has(kind)) return false
  const geometryType = kindKey(recordOf(record.geometry).type)
  return Boolean(record.threeType || record.geometryRef || (geometryType && !SOLID_NAMES.has(geometryType)))
}

/** Empty where the record names none. */
export function modelFileTypeOf(record: ObjectRecord) {
  const named = [record.modelFileType, record.fileType]
    .map(kindKey)
    .find(type => type && type !== 'externalmodel')
  return named ?? (MODEL_FILE_TYPES.has(kindOf(record)) ? kindOf(record) : '')
}
