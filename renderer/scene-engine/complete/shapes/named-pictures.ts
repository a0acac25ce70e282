import type { JsonRecord } from '#contracts/json'
import { trimmed } from '#renderer/scene-engine/basics/values'
import type { RuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import {
  createRecordTexture,
  whenTextureLoads,
} from '#renderer/scene-engine/complete/textures/record-textures'
import { isUrlLike } from '#renderer/scene-engine/complete/textures/stored-materials'
import type { Material } from 'three'

type Showing = {
  context: RuntimeContext
  /** What the log says when the picture can't be had. */
  complaint?: string
  /** What changes along with the picture. */
  looks?: object
}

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

/** Until it has arrived, and if it never does, the materials have only their colour. */
export function showPicture(
  fields: JsonRecord,
  materials: Material[],
  { context, complaint, looks }: Showing,
) {
  const map = createRecordTexture(fields, { runtimeScope: context, complaint })
  if (!map) return
  const show = () => {
    if (context.disposed) return map.dispose()
    for (const material of materials) Object.assign(material, { map, needsUpdate: true }, looks)
  }
  whenTextureLoads(map).then(show, () => map.dispose())
}
