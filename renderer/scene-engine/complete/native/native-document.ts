/*
 * Writes a record and its children as the JSON that three.js's ObjectLoader reads. `entryOf` walks
 * down the children, gathers geometries and materials in two flat lists and leaves only their
 * uuids in the object entries. The `records` map filled on the way lets the caller get from a
 * parsed object back to its record.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import {
  finite,
  kindKey,
  recordsOf,
  trimmed,
  without,
  withoutUndefined,
} from '#renderer/scene-engine/basics/values'
import { readColorNumber } from '#renderer/scene-engine/builders/colors'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import { Matrix4 } from 'three'
import { nativeObjectType, resolveNativeGeometry, resolveShaderSources } from './native-records.ts'

/**
 * An object of a type outside this set is written without a geometry, even if its record has one.
 */
const TYPES_WITH_GEOMETRY = new Set([
  'Mesh',
  'SkinnedMesh',
  'InstancedMesh',
  'Line',
  'LineSegments',
  'Line2',
  'Points',
])

/** A rounded box is built here, yet its writer knows only the names that the other solids take. */
const MATERIAL_TYPES = new Map([
  ['', 'MeshStandardMaterial'],
  ['standard', 'MeshStandardMaterial'],
  ['phong', 'MeshPhongMaterial'],
  ['lambert', 'MeshLambertMaterial'],
  ['basic', 'MeshBasicMaterial'],
])

let uuidCount = 0

/** The record as the library's object parser reads it, and the record behind each object's uuid. */
export function buildNativeObjectDocument(root: ObjectRecord, scope?: Scope) {
  const geometries: JsonRecord[] = []
  const materials: JsonRecord[] = []
  const records = new Map<string, ObjectRecord>()
  const object = entryOf(root)
  const metadata = { version: 4.6, type: 'Object', generator: 'Halvix.nativeObjectBuilder' }
  return object && { json: { metadata, geometries, materials, object }, records }

  function entryOf(record: ObjectRecord): JsonRecord | undefined {
    const type = nativeObjectType(record)
    // A child without a type is filtered out of its parent's list, while a root without one makes
    // the whole result undefined.
    if (!type) return undefined
    const uuid = newUuid('obj')
    const geometry = resolveNativeGeometry(record)
    records.set(uuid, record)
    return withoutUndefined({
      uuid,
      type,
      name: trimmed(record.name) ? record.name : undefined,
      visible: record.visible !== false,
      geometry:
        TYPES_WITH_GEOMETRY.has(type) && geometry.type ? enter(geometries, 'geo', geometry) : undefined,
      material: isRecord(record.material)
        ? enter(materials, 'mat', materialOf(record.material, scope))
        : undefined,
      ...(type === 'InstancedMesh' && instancesOf(finite(record.count) ?? 1)),
      children: recordsOf(record.children).map(entryOf).filter(Boolean),
    })
  }
}

function enter(list: JsonRecord[], prefix: string, fields: JsonRecord) {
  const uuid = newUuid(prefix)
  // The uuid comes last, so one already among the fields cannot replace it and break the link from
  // the object entry.
  list.push({ ...fields, uuid })
  return uuid
}

function materialOf(written: JsonRecord, scope?: Scope) {
  // Shader sources are resolved before `shaderSource` is taken out, since they are read from it.
  const fields = without(
    resolveShaderSources(written, scope),
    'textureUrl',
    'textureKind',
    'textureRepeat',
    'shaderSource',
  )
  // The computed fields follow the spread and win over the written ones. A type that the table
  // does not know is passed on as written, and a `map` given as text is dropped, because the
  // parser would take it for a texture's uuid.
  return withoutUndefined({
    ...fields,
    type: MATERIAL_TYPES.get(kindKey(fields.type)) ?? trimmed(fields.type),
    color: readColorNumber(fields.color),
    map: typeof fields.map === 'string' ? undefined : fields.map,
  })
}

/** The parser insists on a matrix for each. */
function instancesOf(count: number) {
  const identity = new Matrix4().elements
  // A count of 2.7 becomes 2 and a negative one 0. For 3 the array has 48 numbers, and the
  // remainder by 16 starts the identity matrix again at 16 and 32.
  const array = new Float32Array(Math.max(0, Math.floor(count)) * 16).map((_, index) => identity[index % 16]!)
  return { count: array.length / 16, instanceMatrix: { array } }
}

/**
 * The counter keeps uuids apart that are made within the same millisecond.
 */
const newUuid = (prefix: string) => `${prefix}-${Date.now().toString(36)}-${++uuidCount}`
