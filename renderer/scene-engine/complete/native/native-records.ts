// What a record in the library's own terms stands for, once its references are resolved.
import { isRecord, type JsonRecord } from '#contracts/json'
import { libTokenOf } from '#renderer/scene-engine/complete/assets/asset-library'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import {
  finite,
  isFilledList,
  isFiniteNumber,
  overlay,
  recordOf,
  trimmed,
  without,
} from '#renderer/scene-engine/basics/values'
import { kindOf } from '#renderer/scene-engine/document/record-kinds'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'

/** Every other geometry type makes a "Mesh". */
const GEOMETRY_OBJECT_TYPES = new Map([
  ['LineGeometry', 'Line2'],
  ['InstancedBufferGeometry', 'InstancedMesh'],
])

const SHADER_KEYS = { vertexShader: ['vertex', 'vert', 'vs'], fragmentShader: ['fragment', 'frag', 'fs'] }

function resolveSharePolicy({ sharePolicy }: ObjectRecord) {
  const policyOf = (part: string) => (recordOf(sharePolicy)[part] === 'shared' ? 'shared' : 'clone')
  return { geometry: policyOf('geometry'), material: policyOf('material') }
}

/** A copy in which `geometryRef` and `materialRef` have become their presets, under the record's overrides. */
export function resolveRecordRefs(record: ObjectRecord, scope?: Scope): ObjectRecord {
  const { assetRegistry } = completeContext(scope)
  const [geometryRef, materialRef] = [record.geometryRef, record.materialRef].map(
    ref => libTokenOf(ref) ?? trimmed(ref),
  )
  const geometry = assetRegistry.resolveLibTokenToGeometryPreset(geometryRef)?.geometry
  const material = assetRegistry.resolveLibTokenToMaterialPreset(materialRef)?.material
  const policy = resolveSharePolicy(record)
  return {
    ...record,
    ...(geometry && {
      geometry: overlay(geometry, record.geometryOverrides),
      __resolvedGeometryRef: geometryRef,
      __sharePolicyGeometry: policy.geometry,
    }),
    ...(material && {
      material: overlay(material, record.materialOverrides),
      __resolvedMaterialRef: materialRef,
      __sharePolicyMaterial: policy.material,
    }),
    ...(Array.isArray(record.children) && {
      children: record.children.map(child => (isRecord(child) ? resolveRecordRefs(child, scope) : child)),
    }),
  }
}

/** A box needn't name its type. */
export function resolveNativeGeometry(record: ObjectRecord): JsonRecord {
  const geometry = overlay(record.geometry)
  const { type, width, height, depth, length } = geometry
  if (type || !['', 'box'].includes(kindOf(record)) || ![width, height, depth, length].some(isFiniteNumber))
    return geometry
  const side = finite(length) ?? 1
  return { ...geometry, type: 'BoxGeometry', width: width ?? side, height: height ?? 1, depth: depth ?? side }
}

export function nativeObjectType(record: ObjectRecord) {
  const geometryType = trimmed(resolveNativeGeometry(record).type)
  if (trimmed(record.threeType)) return trimmed(record.threeType)
  if (geometryType) return GEOMETRY_OBJECT_TYPES.get(geometryType) ?? 'Mesh'
  return isFilledList(record.children) ? 'Group' : undefined
}

export function resolveShaderSources(material: JsonRecord, scope?: Scope) {
  if (trimmed(material.type) !== 'ShaderMaterial') return material
  const resolved = without(material, 'shaderSource', ...Object.keys(SHADER_KEYS))
  for (const [key, aliases] of Object.entries(SHADER_KEYS)) {
    const listed = aliases.map(alias => recordOf(material.shaderSource)[alias]).find(value => value != null)
    const source = shaderTextOf(material[key], scope) ?? shaderTextOf(listed, scope)
    if (source) resolved[key] = source
  }
  if (!resolved.vertexShader || !resolved.fragmentShader)
    sceneLogger.warn(
      '[nativeObjectBuilder] ShaderMaterial missing vertexShader/fragmentShader, or lib://shaderSource not resolved:',
      material,
    )
  return resolved
}

function shaderTextOf(value: unknown, scope?: Scope) {
  const token = libTokenOf(value)
  if (token === undefined) return trimmed(value) ? value : undefined
  const entry = completeContext(scope).assetRegistry.resolveLibTokenToShaderSource(token)
  if (entry && !entry.source)
    sceneLogger.warn(
      `[nativeObjectBuilder] shaderSource lib://${token} is a URL reference; native sync path does not support remote fetch yet — use inline source`,
    )
  return entry?.source
}
