import type { JsonRecord } from '#contracts/json'
import { trimmed } from '#renderer/scene-engine/basics/values'
import { isUrlLike } from '#renderer/scene-engine/complete/textures/stored-materials'

/**
 * Points and sprites name their picture more freely than other materials do. A bare word or relative path isn't loaded,
 * since it may be anything.
 */
export function namedPictureOf(material: JsonRecord, record: JsonRecord = {}): JsonRecord {
  const named = [material.map, material.textureUrl, material.url, record.textureUrl, record.url]
  const textureUrl = trimmed(named.find(value => trimmed(value)))
  const isNamed = isUrlLike(textureUrl) || /^(blob:|lib:\/\/)/i.test(textureUrl)
  return { ...material, textureUrl: isNamed ? textureUrl : undefined }
}
