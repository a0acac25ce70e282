/*
 * Carries the material fields of a record over to the live three.js materials of an object. Plain
 * fields are set first, then the repeat and sampling of the pictures already shown, and last the
 * picture itself. changePicture loads a new one while the old one stays visible, and setMap swaps
 * it in and disposes what it replaced.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { getRecordTextureUrl } from '#renderer/scene-engine/complete/assets/asset-library'
import { assetUrlCandidates } from '#renderer/scene-engine/assets/asset-urls'
import { isFiniteNumber, kindKey, trimmed } from '#renderer/scene-engine/basics/values'
import { materialsOf } from '#renderer/scene-engine/scope/object-trees'
import {
  createRecordTexture,
  whenTextureLoads,
} from '#renderer/scene-engine/complete/textures/record-textures'
import { applyRecordTextureSampling } from '#renderer/scene-engine/complete/textures/sampling'
import { applyTextureRepeat } from '#renderer/scene-engine/complete/textures/texture-kinds'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { RuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import { Color, DoubleSide, FrontSide, Mesh, Texture, type Material, type Object3D } from 'three'

type MappedMaterial = Material & { map?: Texture | null }

const SAMPLING_KEYS =
  `textureQuality textureSampling generateMipmaps minFilter magFilter anisotropy colorSpace
  textureAnisotropy`.split(/\s+/)

const isText = (value: unknown) => typeof value === 'string'
const isBoolean = (value: unknown) => typeof value === 'boolean'

/** In this order: an explicit `transparent` has the last word over the opacity. */
const FIELDS: [names: string, isUsable: (value: unknown) => boolean][] = [
  ['color emissive', isText],
  ['emissiveIntensity opacity', isFiniteNumber],
  ['transparent visible depthWrite depthTest', isBoolean],
  ['alphaTest metalness roughness', isFiniteNumber],
  ['wireframe', isBoolean],
  ['side', isText],
]

/**
 * With awaitTextures the caller receives the loading promise and so its failure; without it,
 * neither is passed on.
 */
export type PatchLookOptions = { awaitTextures?: boolean }

/** Only fields that the live materials have; `pending` is a new picture on its way. */
export function applyMaterialPatch(
  object: Object3D,
  record: unknown,
  {
    awaitTextures = false,
    materials = object instanceof Mesh ? materialsOf(object) : [],
  }: PatchLookOptions & { materials?: MappedMaterial[] } = {},
): { pending?: Promise<unknown> } {
  // Unless materials are passed in, an object that is no mesh itself, such as a group, has none
  // here and stays unchanged.
  if (materials.length === 0 || !isRecord(record)) return {}
  for (const material of materials) applyFields(material, record)
  const context = completeContext(object)
  // Materials without a picture drop out, so this list can be shorter than materials;
  // changePicture relies on that.
  const maps = materials.flatMap(({ map }) => map ?? [])
  const isRetouched = SAMPLING_KEYS.some(key => key in record)
  if ('textureRepeat' in record) for (const map of maps) applyTextureRepeat(map, record)
  if (isRetouched)
    for (const map of maps) applyRecordTextureSampling(map, record, 'imageMap', { runtimeScope: context })
  // A missing key leaves the picture alone, whereas a blank one takes it away.
  if (!('textureUrl' in record)) return {}
  if (!trimmed(record.textureUrl)) {
    setMap(materials, null)
    return {}
  }
  const pending = changePicture(materials, maps, record, context)
  if (awaitTextures) return { pending }
  pending?.catch(() => {}) // the log has it
  return {}
}

function applyFields(material: Material, record: JsonRecord) {
  for (const [names, isUsable] of FIELDS)
    for (const name of names.split(' ')) {
      const value = record[name]
      // Fields of the wrong type or unknown to this material are skipped without a word, such as
      // roughness on a MeshBasicMaterial.
      if (!isUsable(value) || !(name in material)) continue
      const current: unknown = Reflect.get(material, name)
      // A color is changed in place; assigning the text would put a string where three.js expects
      // a Color.
      if (current instanceof Color) current.set(value as string)
      else if (name === 'side') material.side = kindKey(value) === 'double' ? DoubleSide : FrontSide
      else Reflect.set(material, name, value)
      // Opacity 0.5 makes the material transparent, and 1 makes it opaque again unless the record
      // says transparent is true.
      if (name === 'opacity') material.transparent = Number(value) < 1 || record.transparent === true
    }
  // Fields such as alphaTest can change the shader program, which three.js renews only when told.
  material.needsUpdate = true
}

function changePicture(
  materials: MappedMaterial[],
  maps: Texture[],
  record: JsonRecord,
  context: RuntimeContext,
) {
  const urls = assetUrlCandidates(getRecordTextureUrl(record, context))
  const isShown = (map: Texture) => urls.includes(trimmed(map.userData.halvixResolvedUrl))
  // The picture counts as shown only if each material has a map from one of the candidate
  // addresses. Without comparing the lengths, one material lacking a picture would be overlooked.
  // Nothing is loaded then; repeat and sampling are just applied again.
  if (maps.length === materials.length && maps.every(isShown)) {
    for (const map of maps) {
      applyTextureRepeat(map, record)
      applyRecordTextureSampling(map, record, 'imageMap', { runtimeScope: context })
    }
    return undefined
  }
  const texture = createRecordTexture(record, { runtimeScope: context })
  if (!texture) return undefined
  return whenTextureLoads(texture).then(
    () => (context.disposed ? texture.dispose() : setMap(materials, texture)),
    error => {
      // The texture never reached a material, so nothing else would dispose it. The error goes on
      // to whoever waits.
      texture.dispose()
      throw error
    },
  )
}

function setMap(materials: MappedMaterial[], map: Texture | null) {
  // Collected before the swap, while the materials still hold their old maps, and as a set because
  // several materials may share one texture.
  const previous = new Set(materials.flatMap(material => material.map ?? []))
  for (const material of materials) if ('map' in material) Object.assign(material, { map, needsUpdate: true })
  for (const texture of previous) if (texture !== map) texture.dispose()
}
