/*
 * Brings a loosely written record into one canonical form and decides its kind. The record is
 * copied, its vectors and materials are put in order and its nested records go through the same
 * steps; then a table of rules, tried in order, picks the `objType`. Records that no rule takes
 * are tried as shapes, runtime records and legacy domain handlers, and end up as a solid or under
 * their own kind. The order of rules and fallbacks is part of the behaviour, since a record may
 * fit several.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import {
  finite,
  isFilledList,
  kindKey,
  listOf,
  numeric,
  overlay,
  recordOf,
  trimmed,
  without,
} from '#renderer/scene-engine/basics/values'
import { readPosition, readRotation, readScale } from '#renderer/scene-engine/basics/vectors'
import { resolveLegacyDomainHandler } from '#renderer/scene-engine/domains/domain-registry'
import {
  isMarkedNative,
  isModelRecord,
  isNativeRecord,
  kindOf,
  modelFileTypeOf,
  RUNTIME_RECORD_TYPES,
  solidNamedBy,
} from './record-kinds.ts'
import type { ObjectRecord } from './scene-document.ts'

type KindRule = {
  objType: string
  /** What a record's objType may say; the canonical name unless given. */
  names?: string[]
  /** Fields that give the kind away, whatever the objType says. */
  sign?: (record: ObjectRecord, kind: string) => unknown
  /**
   * Adjusts the record once its rule has been chosen. An `objType` set here has no effect, as the
   * rule's name is written over it.
   */
  finish?: (record: ObjectRecord) => ObjectRecord
}

const ROUNDED_BOX = { width: 1, height: 1, depth: 1, radius: 0.1, segments: 4 }
/**
 * Matched by name alone, with no field to give them away, after the rules have had their turn.
 */
const SHAPE_KINDS = ['shapePlane', 'bufferMesh', 'irregularPlane', 'shapeExtrude', 'irregularGeometry']

/** The first rule that applies decides. */
const KIND_RULES: KindRule[] = [
  { objType: 'native' },
  { objType: 'domain', sign: record => record.domain },
  { objType: 'group', sign: record => isFilledList(record.subScene) && !isModelRecord(record) },
  {
    objType: 'infoPanel',
    names: ['infopanel', 'panel'],
    // A size or panel is not enough, as other records may carry one: the `type` must also be text,
    // html or img. A record that calls itself a CSS 3D panel is left for the next rule.
    sign: ({ panel, panelWidth, panelHeight, type }, kind) =>
      (panel || panelWidth || panelHeight) &&
      kind !== 'css3dpanel' &&
      /^(text|html|img)$/.test(kindKey(type)),
    finish: record => ({
      ...without(record, 'boxType'),
      panelBoxType: record.panelBoxType || record.boxType || 'box',
    }),
  },
  {
    objType: 'css3dPanel',
    sign: ({ content }) => isRecord(content) && /^(html|url)$/.test(kindKey(content.type)),
  },
  { objType: 'line', sign: record => isFilledList(record.points) },
  {
    objType: 'heatMap',
    names: ['heat', 'heatmap', 'heatmapvolume', 'heatmap3d'],
    sign: record => Array.isArray(record.heatMap),
  },
  { objType: 'wind' },
  { objType: 'shaderSurface' },
  { objType: 'plane' },
  { objType: 'points', names: ['points', 'particles', 'particle'] },
  { objType: 'sprite' },
  { objType: 'tube' },
  {
    objType: 'instanced',
    // Makes sure that `transforms` is a list, so that readers needn't check.
    finish: record => ({ ...record, instance: true, transforms: listOf(record.transforms) }),
  },
  { objType: 'skinned', finish: withModelFileType },
  { objType: 'audio' },
  { objType: 'pass' },
  {
    objType: 'externalModel',
    names: [],
    // A path alone decides for a record with no kind or with this one. Under another kind the file
    // type must be recognised as well, so a stray `modelPath` doesn't turn the record into a
    // model.
    sign: (record, kind) =>
      record.modelPath && (!kind || kind === 'externalmodel' || modelFileTypeOf(record)),
    finish: withModelFileType,
  },
]

/**
 * The rule is spread last, so its own `names` replace the default. The empty list of
 * `externalModel` means that the name alone, without a path, doesn't match.
 */
const RULES = KIND_RULES.map(rule => {
  const key = kindKey(rule.objType)
  return { key, names: [key], ...rule }
})

/** Turns a record as a person or a model wrote it into a new one of one canonical kind. */
export function normalizeObjectRecord(
  value: unknown,
  { forceObjType }: { forceObjType?: string } = {},
): ObjectRecord | null {
  // Default records are templates, not content. Their null also removes them from nested lists
  // through the filter below.
  if (!isRecord(value) || kindOf(value) === 'default') return null
  // Both the rounded box step and `withVectors` build new objects, so the assignments below don't
  // reach the caller's record.
  const record = withVectors(applyPrimitiveGeometryDefaults(value))
  if (!isMarkedNative(record))
    for (const key of ['material', 'materialOverrides']) {
      const material = record[key]
      if (material)
        record[key] = Array.isArray(material) ? material.map(liftMaterialMap) : liftMaterialMap(material)
    }
  if (isRecord(record.panel)) record.panel = withVectors(record.panel)
  if (Array.isArray(record.transforms)) record.transforms = record.transforms.map(withVectors)
  for (const key of ['subScene', 'boxModelList', 'joins', 'inters', 'holes']) {
    // Nested records find their own kind; `forceObjType` isn't passed on to them.
    const entries = record[key]
    if (!Array.isArray(entries)) continue
    // a shape's holes are contours, not records
    record[key] = entries
      .map(entry => (key === 'holes' && Array.isArray(entry) ? entry : normalizeObjectRecord(entry)))
      .filter(Boolean)
  }
  // Comes last because the signs look at cleaned fields: a `subScene` with nothing but default
  // records is empty by now and no longer makes a group.
  return withKind(record, forceObjType)
}

export function applyPrimitiveGeometryDefaults(record: ObjectRecord): ObjectRecord {
  if (kindOf(record) !== 'roundedbox') return record
  const geometry = overlay(record.geometry)
  geometry.type ??= 'RoundedBoxGeometry'
  // The geometry's own value wins, then a field of that name on the record, then the default. With
  // a geometry width of 2 and a radius of 0.3 on the record this gives width 2, height 1, depth 1,
  // radius 0.3 and 4 segments.
  for (const [key, fallback] of Object.entries(ROUNDED_BOX)) geometry[key] ??= finite(record[key]) ?? fallback
  return { ...record, geometry }
}

/** One of the seven solids, unless the record's own kind is something else. */
function resolvePrimitiveObjType(record: ObjectRecord, fallback = 'box'): string {
  const geometry = recordOf(record.geometry)
  const named = solidNamedBy(record.objType, record.boxType, geometry.type)
  // A kind that names no solid is kept, so that an unknown kind can still be reported or replaced
  // by the default model later instead of quietly becoming a box.
  if (kindOf(record) && (!named || isNativeRecord(record))) return kindOf(record)
  // The geometry's fields are consulted last, if neither the record nor the fallback names a
  // solid.
  return named ?? solidNamedBy(fallback) ?? solidByFields(geometry)
}

/** Folds `map: { url, repeat }` into `textureUrl` and `textureRepeat`. */
function liftMaterialMap(material: unknown) {
  if (!isRecord(material)) return material
  // A map of { url: 'a.png', repeat: { x: 2 } } becomes a `textureUrl` of 'a.png' and a
  // `textureRepeat` of { x: 2, y: 1 }, and the map goes.
  const { url, repeat, ...restOfMap } = recordOf(material.map)
  const lifted = { ...material }
  // An existing `textureUrl` wins and the map stays as written.
  if (material.textureUrl != null || !trimmed(url)) return lifted
  lifted.textureUrl = trimmed(url)
  if (!('textureRepeat' in material) && isRecord(repeat))
    lifted.textureRepeat = { x: numeric(repeat.x) ?? 1, y: numeric(repeat.y) ?? 1 }
  // With other settings in the map it is kept whole, as they have no place elsewhere.
  if (Object.keys(restOfMap).length === 0) delete lifted.map
  return lifted
}

/**
 * Vectors that are absent stay absent, so that a later step can still tell them from written ones
 * and supply its own.
 */
function withVectors(value: unknown) {
  const record = overlay(value)
  if ('position' in record) record.position = readPosition(record.position)
  if ('rotation' in record) record.rotation = readRotation(record.rotation)
  if ('scale' in record) record.scale = readScale(record.scale)
  return record
}

function withKind(record: ObjectRecord, forceObjType?: string): ObjectRecord {
  const kind = kindOf(record)
  const forced = kindKey(forceObjType)
  // A forced kind is one more way for a rule to apply and doesn't skip the earlier rules: a record
  // with a `domain` field stays a domain even if 'plane' is forced.
  const rule = RULES.find(
    ({ key, names, sign }) => key === forced || names.includes(kind) || sign?.(record, kind),
  )
  if (rule) return { ...(rule.finish?.(record) ?? record), objType: rule.objType }
  const shape = SHAPE_KINDS.find(name => name.toLowerCase() === (forced || kind))
  if (shape) return { ...record, objType: shape }
  if (RUNTIME_RECORD_TYPES.has(forced) || RUNTIME_RECORD_TYPES.has(kind))
    return { ...record, objType: forceObjType || record.objType }
  // Reached after all named kinds, so a legacy handler can't claim a record that says what it is
  // in canonical terms. The record's own handler is preferred, but the domain is the one found.
  const legacy = resolveLegacyDomainHandler(record)
  if (legacy)
    return { ...record, objType: 'domain', domain: legacy.domain, handler: record.handler || legacy.handler }
  return { ...record, objType: resolvePrimitiveObjType(record, forced || 'box') }
}

/**
 * Moves the type to `modelFileType`, the one field that later readers need. The old `fileType` is
 * dropped even when no type could be made out.
 */
function withModelFileType(record: ObjectRecord) {
  const modelFileType = modelFileTypeOf(record)
  return { ...without(record, 'fileType'), ...(modelFileType && { modelFileType }) }
}

/**
 * The most telling fields are tested first, as kinds share some of them: { radius: 1, tube: 0.4 }
 * is a torus although it has a radius. A radius means a sphere just when no box measure is
 * present, so { radius: 1, height: 2 } gives a box.
 */
function solidByFields(geometry: JsonRecord) {
  const has = (...keys: string[]) => keys.some(key => geometry[key] != null)
  if (has('innerRadius', 'outerRadius')) return 'ring'
  if (has('radiusTop', 'radiusBottom')) return 'cylinder'
  if (has('tube')) return 'torus'
  if (has('capSegments')) return 'capsule'
  return has('radius') && !has('width', 'depth', 'length', 'height') ? 'sphere' : 'box'
}
