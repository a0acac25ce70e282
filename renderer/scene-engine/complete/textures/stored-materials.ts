/*
 * Brings the materials of a record into the form a document stores and tells whether two of them
 * are alike. A record is copied, its materials are stripped of what says nothing, its children go
 * the same way, and then six faces equal to the record's own material are dropped. That comparison
 * uses the cache key and has to come last, when both sides are already in stored form.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { isFiniteNumber, recordOf, trimmed, without } from '#renderer/scene-engine/basics/values'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { normalizeMaterialSampling, parseTextureQuality } from './sampling.ts'

const FACES = 6

/** The record with its materials as a document stores them, children included. */
export function normalizeRecordMaterials<T>(record: T): T {
  // Entries of a child list that are no records pass through unchanged.
  if (!isRecord(record)) return record
  const stored: ObjectRecord = { ...record }
  if (isRecord(stored.material)) stored.material = normalizeMaterialRecord(stored.material)
  for (const key of ['materials', 'materialArr'])
    if (Array.isArray(stored[key])) stored[key] = stored[key].map(normalizeMaterialRecord)
  // Children are handled by the same method, so nesting of any depth is covered, and each child
  // gets its own check for six equal faces.
  for (const key of ['joins', 'inters', 'holes', 'subScene'])
    if (Array.isArray(stored[key])) stored[key] = stored[key].map(normalizeRecordMaterials)
  return (hasSixEqualFaceMaterials(stored) ? without(stored, 'materials') : stored) as T
}

function normalizeMaterialRecord<T>(material: T): T | JsonRecord {
  if (!isRecord(material)) return material
  const stored = { ...material }
  // A live Texture object cannot be written to a document, so map stays only when it is text that
  // looks like an address.
  if ('map' in stored && !isUrlLike(stored.map)) delete stored.map
  if (isDefaultRepeat(stored.textureRepeat)) delete stored.textureRepeat
  return normalizeMaterialSampling(stored)
}

function hasSixEqualFaceMaterials({ material, materials }: ObjectRecord) {
  if (!isRecord(material) || !Array.isArray(materials) || materials.length !== FACES) return false
  const key = materialCacheKey(material)
  // Without a single material to stand for them, or with any other count than six, the faces are
  // kept.
  return materials.every(face => face === material || (key !== '' && materialCacheKey(face) === key))
}

/** Equal for two records that give the same material. */
export function materialCacheKey(material: unknown) {
  if (!isRecord(material)) return ''
  const { map, textureUrl, textureRepeat, generateMipmaps, colorSpace, textureSampling } = material
  const { x, y } = recordOf(textureRepeat)
  // Parsed, so that 'high' and 3 give the same key.
  const tier = parseTextureQuality(material.textureQuality)
  const given = (label: string, value: unknown) => value != null && `${label}:${value}`
  // The first five parts have no label and stay as empty strings when not given, which keeps them
  // in order: a colour of #fff alone gives '|#fff|||'. The later parts are labelled and fall out
  // as false. A textureUrl hides the map.
  const parts = [
    ...[material.type || '', material.color || '', material.opacity ?? '', material.transparent ?? ''],
    material.textureKind ?? material.mapSourceKind ?? '',
    trimmed(textureUrl) ? `u:${trimmed(textureUrl)}` : isUrlLike(map) && `m:${trimmed(map)}`,
    isRecord(textureRepeat) && !isDefaultRepeat(textureRepeat) && `r:${x ?? ''},${y ?? ''}`,
    given('tq', tier),
    typeof generateMipmaps === 'boolean' && `gm:${generateMipmaps}`,
    given('min', material.minFilter),
    given('mag', material.magFilter),
    given('an', material.anisotropy),
    colorSpace != null && colorSpace !== '' && `cs:${colorSpace}`,
    [false, 'off', 'none'].includes(textureSampling as string) && 'opt:1',
  ]
  return parts.filter(part => part !== false).join('|')
}

/**
 * Accepts data:, http, https and // addresses, and paths that begin with /, ./ or ../. A bare name
 * such as 'a.png' does not match.
 */
export const isUrlLike = (value: unknown) => /^(data:|(https?:)?\/\/|\.{0,2}\/)/i.test(trimmed(value))

function isDefaultRepeat(repeat: unknown) {
  if (repeat == null) return true
  if (!isRecord(repeat)) return false
  const side = (value: unknown) => {
    // A missing or unreadable side counts as 1, so { x: 1 } is a default repeat and { x: 0.5, y: 1
    // } is not.
    const count = value === undefined ? 1 : Number(value)
    return isFiniteNumber(count) ? Math.max(0.01, count) : 1
  }
  return side(repeat.x) === 1 && side(repeat.y) === 1
}
