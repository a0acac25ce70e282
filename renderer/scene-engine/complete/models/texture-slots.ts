// Which pictures an OBJ model's materials get, and where to look for each.
import { isRecord, type JsonRecord } from '#contracts/json'
import { withEndSlash } from '#renderer/scene-engine/assets/asset-urls'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import {
  finite,
  isFilledRecord,
  kindKey,
  listOf,
  numeric,
  ownField,
  recordOf,
  trimmed,
  without,
} from '#renderer/scene-engine/basics/values'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { RuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import {
  createRecordTexture,
  whenTextureLoads,
  type TextureOptions,
} from '#renderer/scene-engine/complete/textures/record-textures'
import { isUrlLike } from '#renderer/scene-engine/complete/textures/stored-materials'
import {
  DefaultLoadingManager,
  LinearSRGBColorSpace,
  NoColorSpace,
  SRGBColorSpace,
  type Texture,
} from 'three'
import { resolveAssetUrl, uniqueUrls, urlFolder } from './model-files.ts'

/** The names under which a picture for each slot is looked for. */
const SLOT_STEMS = {
  map: ['map', 'baseColor', 'albedo', 'diffuse', 'color'],
  normalMap: ['normalMap', 'normal'],
  roughnessMap: ['roughnessMap', 'roughness'],
  metalnessMap: ['metalnessMap', 'metalness', 'metallic'],
  aoMap: ['aoMap', 'ao', 'ambientOcclusion'],
  emissiveMap: ['emissiveMap', 'emissive', 'emission'],
  bumpMap: ['bumpMap', 'bump', 'height'],
  alphaMap: ['alphaMap', 'alpha', 'opacity'],
  specularMap: ['specularMap', 'specular'],
}
export type TextureSlotName = keyof typeof SLOT_STEMS
/**
 * Keeps the order of the table above, which puts `map` first; `planTextureSlots` relies on that.
 */
const textureSlotNames = Object.keys(SLOT_STEMS) as TextureSlotName[]

/**
 * Also the order in which they are tried for each stem.
 */
const EXTENSIONS = ['png', 'jpg', 'jpeg', 'webp', 'bmp']
/**
 * Slots that hold colours and are read as sRGB unless the record says otherwise. The others hold
 * data, which a conversion would distort.
 */
const COLOR_SLOTS = new Set<TextureSlotName>(['map', 'emissiveMap'])
/**
 * For a material's single picture when the material gives no `textureRepeat`.
 */
const LEGACY_REPEAT = { x: 4, y: 4 }

/** Its candidates are tried one after another. `options` are those of a material's texture, with its placement. */
export type TextureSlotPlan = { slotName: TextureSlotName; candidates: string[]; options: JsonRecord }
/**
 * The source decides how failures are told: those of `folder` plans are guesses and stay silent.
 */
export type TextureSlotPlans = { source: 'json' | 'folder' | 'legacy' | 'none'; slotPlans: TextureSlotPlan[] }

/** From the record's table; else found in "maps" folders, where it asks for that; else its material's one picture. */
export function planTextureSlots(record: ObjectRecord, { effectiveMtlPath = '' } = {}): TextureSlotPlans {
  const material = recordOf(record.material)
  const modelFolder = urlFolder(record.modelPath)
  const listed = plansOfTable(record, modelFolder)
  // A table with at least one usable entry ends the search; neither folders nor the material's own
  // picture are added to it.
  if (listed.length > 0) return { source: 'json', slotPlans: listed }
  const legacy = legacyPlanOf(material)
  // The model's folder comes before the library's, so its pictures are tried first.
  const found = folderPlansOf(fallbackModeOf(record), uniqueUrls([modelFolder, urlFolder(effectiveMtlPath)]))
  if (found.length === 0) return { source: legacy ? 'legacy' : 'none', slotPlans: legacy ? [legacy] : [] }
  // Each mode that finds anything has `map` as its first slot, so the first plan is the one for
  // the colour picture.
  const [map] = found
  if (legacy && map) {
    // The material's own picture becomes the last resort after the guessed names. Its options
    // replace those of the whole plan, so a guessed picture that loads gets the same repeat and
    // placement.
    map.candidates.push(...legacy.candidates)
    map.options = legacy.options
  }
  return { source: 'folder', slotPlans: found }
}

/** Settles with the first candidate that loads. */
export async function loadTextureSlot(
  { slotName, candidates, options }: TextureSlotPlan,
  context: RuntimeContext,
) {
  const settings: TextureOptions = {
    runtimeScope: context,
    wrapRepeat: options.wrapRepeat !== false,
    complaint: false,
    // the page shouldn't tell of guesses as of files that are missing
    loadingManager: candidates.length > 1 ? DefaultLoadingManager : undefined,
  }
  // Strictly in turn, not at once: an earlier candidate must win even if a later one would load
  // faster.
  for (const textureUrl of candidates) {
    const texture = createRecordTexture({ ...options, textureUrl }, settings)
    if (!texture) continue
    // Done before the wait, so the texture already has its colour space and placement when it is
    // handed out.
    applyTextureOptions(texture, slotName, options)
    try {
      await whenTextureLoads(texture)
      return texture
    } catch {
      // A failed candidate is released before the next is tried; its error is dropped, and only
      // the error after the last one reaches the caller.
      texture.dispose()
    }
  }
  throw new Error(
    candidates.length > 0 ? `OBJ texture load failed: ${slotName}` : 'texture candidate list is empty',
  )
}

function applyTextureOptions(texture: Texture, slotName: TextureSlotName, options: JsonRecord) {
  // Fills each missing coordinate on its own: `{ x: 0.25 }` gives (0.25, 0) as an offset and
  // (0.25, 0.5) as a centre.
  const place = (vector: unknown, fallback: number) => {
    const { x, y } = recordOf(vector)
    return [numeric(x) ?? fallback, numeric(y) ?? fallback] as const
  }
  if (isRecord(options.offset)) texture.offset.set(...place(options.offset, 0))
  if (isRecord(options.center)) texture.center.set(...place(options.center, 0.5))
  texture.rotation = finite(options.rotation) ?? texture.rotation
  // A written colour space goes before the slot's usual one: `linear` applies even to `map`, and
  // `srgb` even to a normal map.
  const colorSpace = kindKey(options.colorSpace)
  if (colorSpace === 'linear') texture.colorSpace = LinearSRGBColorSpace
  else if (colorSpace === 'srgb' || COLOR_SLOTS.has(slotName)) texture.colorSpace = SRGBColorSpace
  else texture.colorSpace = NoColorSpace
}

/**
 * One plan for each slot that the table gives at least one address for.
 */
function plansOfTable(record: ObjectRecord, modelFolder: string) {
  const material = recordOf(record.material)
  // The record's table goes before the material's. They aren't merged: once the first is filled,
  // the second is ignored as a whole.
  const table = [record.maps, material.maps].find(isFilledRecord)
  const base = resolveAssetUrl(modelFolder, record.mapsBasePath ?? material.mapsBasePath)
  // Names in the table are relative to this folder, which is the model's own when no base path
  // comes out.
  const folder = withEndSlash(base) || modelFolder
  return textureSlotNames.flatMap((slotName): TextureSlotPlan[] => {
    const source = ownField(table, slotName)
    // Separates the addresses and the repeat from the rest, which passes on as texture options. `{
    // url: 'n.png', repeat: r, rotation: 1 }` leaves `{ rotation: 1, textureRepeat: r }` and one
    // candidate.
    const { url, path, textureUrl, urls, repeat, ...options } = recordOf(source)
    // An entry may be a plain string or a record; in a record, the single addresses are tried
    // before the list in `urls`.
    const named = typeof source === 'string' ? [source] : [url, path, textureUrl, ...listOf(urls)]
    const candidates = uniqueUrls(named.map(name => resolveAssetUrl(folder, name)))
    // The short name `repeat` wins if both are given.
    const textureRepeat = repeat ?? options.textureRepeat
    return candidates.length > 0 ? [{ slotName, candidates, options: { ...options, textureRepeat } }] : []
  })
}

function folderPlansOf(mode: string, folders: string[]) {
  // `off` gives no slots, and so no plans.
  const slots = mode === 'full' ? textureSlotNames : mode === 'map' ? (['map'] as const) : []
  return slots.map((slotName): TextureSlotPlan => {
    // Stems vary slowest: `maps/map.png`, `maps/map.jpg` and so on, then `maps/baseColor.png`. For
    // `map`, five stems and five extensions make 25 names in each folder, so two folders mean up
    // to 50 requests.
    const names = SLOT_STEMS[slotName].flatMap(stem =>
      EXTENSIONS.map(extension => `maps/${stem}.${extension}`),
    )
    return { slotName, candidates: folders.flatMap(folder => names.map(name => folder + name)), options: {} }
  })
}

function legacyPlanOf(material: JsonRecord): TextureSlotPlan | undefined {
  // `textureUrl` goes first; `map` counts only if it looks like an address.
  const named = trimmed(material.textureUrl) || (isUrlLike(material.map) ? trimmed(material.map) : '')
  if (!named) return undefined
  // The spread comes second, so a `textureRepeat` in the material replaces the default.
  const options = { textureRepeat: LEGACY_REPEAT, ...without(material, 'map', 'textureUrl') }
  return { slotName: 'map', candidates: [resolveAssetUrl('', named)], options }
}

function fallbackModeOf(record: ObjectRecord) {
  const written = record.mapsFolderFallback ?? recordOf(record.material).mapsFolderFallback
  // Nothing written means `off`, while an unknown word means `map`, with a warning.
  const mode = kindKey(written) || 'off'
  if (['off', 'map', 'full'].includes(mode)) return mode
  sceneLogger.warn(`[OBJ] unknown mapsFolderFallback "${String(written)}", falling back to "map"`)
  return 'map'
}
