/*
 * Decides how textures are filtered and sets that on them. A scene's quality and defaults are
 * parsed into the scope's textureSampling slot; each later call reads the slot, layers profile,
 * defaults, tier and record into one settings object, and writes that on the texture. A field
 * missing from the settings means that nothing was asked, so the texture keeps its own value. The
 * scene's defaults have to be applied before its textures are made, because earlier textures are
 * not visited again. The same parsing serves storage, where tiers become numbers and filter
 * constants become names.
 */
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import {
  clamp,
  finite,
  isFilledRecord,
  kindKey,
  numeric,
  overlay,
  ownField,
  recordOf,
  safeEntries,
  trimmed,
  withoutUndefined,
} from '#renderer/scene-engine/basics/values'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import {
  LinearFilter,
  LinearMipmapLinearFilter,
  LinearMipmapNearestFilter,
  LinearSRGBColorSpace,
  NearestFilter,
  NearestMipmapLinearFilter,
  NearestMipmapNearestFilter,
  NoColorSpace,
  SRGBColorSpace,
  Texture,
  VideoTexture,
  type MagnificationTextureFilter,
  type MinificationTextureFilter,
  type WebGLRenderer,
} from 'three'

/**
 * Gives the slot that completeContext hands out the type of the state made below, so the two
 * cannot drift apart.
 */
declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    textureSampling: ReturnType<typeof createTextureSamplingState>
  }
}

/** "ui" is for what is drawn on a canvas, "imageMap" for pictures and videos on surfaces. */
export type TextureProfile = 'ui' | 'imageMap'
/** 0 switches the policy off. */
type QualityTier = 0 | 1 | 2 | 3
type SamplingSettings = {
  generateMipmaps?: boolean
  minFilter?: number
  magFilter?: number
  anisotropy?: number
  colorSpace?: string
}
export type SamplingOptions = {
  runtimeScope?: Scope
  /** These two are used in place of the scene's own. */
  textureDefaults?: Record<string, SamplingSettings> | null
  /**
   * Left undefined, this and textureDefaults fall back to the scene's; null replaces the scene's
   * value with nothing.
   */
  sceneTextureQuality?: QualityTier | null
  renderer?: WebGLRenderer | null
  // named in warnings
  halvixId?: string
  materialPointer?: string
}

/**
 * Read in both directions: names from a document become constants, and constants in a material
 * become these spellings when stored.
 */
const FILTERS = new Map<string, number>([
  ['nearest', NearestFilter],
  ['linear', LinearFilter],
  ['nearestMipmapNearest', NearestMipmapNearestFilter],
  ['linearMipmapNearest', LinearMipmapNearestFilter],
  ['nearestMipmapLinear', NearestMipmapLinearFilter],
  ['linearMipmapLinear', LinearMipmapLinearFilter],
])
/**
 * The keys are lower case because they are looked up with what kindKey made of the document's
 * text.
 */
const COLOR_SPACES = new Map([
  ['srgb', SRGBColorSpace],
  ['linear', LinearSRGBColorSpace],
  ['none', NoColorSpace],
])
/**
 * The position of a name is its tier, so the order must not change: 'off' is 0 and 'high' is 3.
 */
const QUALITY_NAMES = ['off', 'low', 'medium', 'high']
const MOST_ANISOTROPY = 16

const linear = { minFilter: LinearFilter, magFilter: LinearFilter, colorSpace: 'srgb' }
/**
 * Also serves as the highest "ui" tier, so for that profile only tier 1 differs, with an
 * anisotropy of 1.
 */
const uiBase: SamplingSettings = { ...linear, generateMipmaps: false, anisotropy: 4 }
/**
 * Names no filters, so a texture keeps those it came with. A record that turns mipmaps off on this
 * tier gets linear filters without a warning.
 */
const imageBase: SamplingSettings = { generateMipmaps: true, anisotropy: 4, colorSpace: 'srgb' }

/** By profile, for the tiers from 1 to 3. The middle one is where every texture starts. */
const TEXTURE_QUALITY_TIERS: Record<TextureProfile, [SamplingSettings, SamplingSettings, SamplingSettings]> =
  {
    ui: [{ ...uiBase, anisotropy: 1 }, uiBase, uiBase],
    imageMap: [
      { ...linear, generateMipmaps: true, anisotropy: 1 },
      imageBase,
      { ...linear, generateMipmaps: true, minFilter: LinearMipmapLinearFilter, anisotropy: 8 },
    ],
  }

export function createTextureSamplingState() {
  const state = {
    textureDefaults: null as Record<string, SamplingSettings> | null,
    sceneTextureQuality: null as QualityTier | null,
    // Clears the fields in place, so whoever holds the state object sees the reset too.
    reset: () => void Object.assign(state, { textureDefaults: null, sceneTextureQuality: null }),
    dispose: () => state.reset(),
  }
  return state
}

/** Takes `textureQuality` and `textureDefaults` of the document's `sceneConfig` for all textures to come. */
export function applySceneTextureDefaults(document: { sceneConfig?: unknown }, scope?: Scope) {
  // Both values are replaced on each call, and a document that gives neither sets them to null, so
  // nothing lingers from the one before.
  const { textureQuality, textureDefaults } = recordOf(document.sceneConfig)
  // Setting textureAnisotropy to null keeps that second spelling out of the scene's defaults;
  // there, anisotropy alone counts. Profiles with no readable field are left out.
  const defaults = safeEntries(textureDefaults)
    .map(([profile, fields]) => [profile, readSettings({ ...recordOf(fields), textureAnisotropy: null })])
    .filter(([, settings]) => isFilledRecord(settings))
  Object.assign(completeContext(scope).textureSampling, {
    textureDefaults: defaults.length > 0 ? Object.fromEntries(defaults) : null,
    sceneTextureQuality: parseTextureQuality(textureQuality),
  })
}

function getTextureSamplingSnapshot(scope?: Scope) {
  const { textureDefaults, sceneTextureQuality } = completeContext(scope).textureSampling
  return { textureDefaults, sceneTextureQuality }
}

export function applyTextureSampling<T>(
  texture: T,
  profile?: string,
  record?: unknown,
  options: SamplingOptions = {},
) {
  // Anything that is no Texture, null included, is handed back untouched, so callers need not
  // check first.
  if (!(texture instanceof Texture)) return texture
  const { disabled, settings } = resolveTextureSampling(profile, record, options)
  const { generateMipmaps, minFilter, magFilter, anisotropy, colorSpace } = settings
  // Has to be set first, because the next line chooses the fallback filters by the texture's final
  // value.
  texture.generateMipmaps = generateMipmaps ?? texture.generateMipmaps
  // Without mipmaps, a minFilter that needs them cannot stay, so unnamed filters become linear. A
  // record with textureSampling 'off' and generateMipmaps false still gets this; one that is off
  // and names nothing leaves the texture's filters alone.
  const plain = texture.generateMipmaps || (disabled && isUntouched(settings)) ? undefined : LinearFilter
  texture.minFilter = (minFilter ?? plain ?? texture.minFilter) as MinificationTextureFilter
  texture.magFilter = (magFilter ?? plain ?? texture.magFilter) as MagnificationTextureFilter
  texture.anisotropy = anisotropy ?? texture.anisotropy
  // A colour space name that is not in the table leaves the texture's own in place.
  texture.colorSpace = COLOR_SPACES.get(colorSpace ?? '') ?? texture.colorSpace
  // without an image yet, the upload would only warn; a film asks for its own
  if (texture.image && !(texture instanceof VideoTexture)) texture.needsUpdate = true
  return texture
}

/**
 * Takes the record before the profile, so that the profile can be left out; it then counts as
 * "imageMap".
 */
export const applyRecordTextureSampling = <T>(
  texture: T,
  record: unknown,
  profile?: string,
  options?: SamplingOptions,
) => applyTextureSampling(texture, profile, record, options)

export const applyUiTextureSampling = <T>(texture: T, record?: unknown, options?: SamplingOptions) =>
  applyTextureSampling(texture, 'ui', record, options)

/** The record's own fields win over its quality tier, that over the scene's defaults, those over the profile. */
function resolveTextureSampling(
  profile?: string,
  record?: unknown,
  { runtimeScope, halvixId, materialPointer, renderer, ...given }: SamplingOptions = {},
) {
  const fields = recordOf(record)
  // Any profile other than 'ui' is treated as "imageMap", an absent one included.
  const profileName: TextureProfile = profile === 'ui' ? 'ui' : 'imageMap'
  const explicitOnly = readSettings(fields)
  // Asks the record alone. A tier of 0 from the scene just adds no layer in sceneLayers.
  const disabled = isSwitchedOff(fields.textureSampling) || parseTextureQuality(fields.textureQuality) === 0
  // When disabled, the record's fields are copied, since the downgrade and the clamp below write
  // to settings while explicitOnly is returned as it was read.
  const settings: SamplingSettings = disabled
    ? { ...explicitOnly }
    : overlay(TEXTURE_QUALITY_TIERS[profileName][1], ...sceneLayers(), explicitOnly)
  // Runs after the layering, because the two fields may come from different layers: with tier 3
  // supplying a mipmap minFilter and the record saying generateMipmaps false, the minFilter
  // becomes linear here.
  if (settings.generateMipmaps === false)
    for (const key of ['minFilter', 'magFilter'] as const) downgrade(settings, key)
  // Without a renderer the limit is 16. With one that manages 8, a record's 32 is cut to 16 when
  // read and to 8 here.
  const most = Math.min(MOST_ANISOTROPY, renderer?.capabilities.getMaxAnisotropy() ?? MOST_ANISOTROPY)
  if (settings.anisotropy !== undefined) settings.anisotropy = clamp(settings.anisotropy, 1, most)
  return { disabled, profileName, settings, explicitOnly }

  function sceneLayers() {
    // Undefined options are removed first, as they would otherwise overwrite the scene's values in
    // the spread.
    const state = { ...getTextureSamplingSnapshot(runtimeScope), ...withoutUndefined(given) }
    // A record that names a quality, even an unreadable one, is not given the scene's tier.
    const tier =
      fields.textureQuality == null ? state.sceneTextureQuality : parseTextureQuality(fields.textureQuality)
    // Later layers win, so the order is defaults, then tier. Tiers count from 1 and the list from
    // 0, hence the subtraction. An undefined layer adds nothing.
    return [
      ownField(state.textureDefaults, profileName),
      tier ? TEXTURE_QUALITY_TIERS[profileName][tier - 1] : undefined,
    ]
  }
  function downgrade(settings: SamplingSettings, key: 'minFilter' | 'magFilter') {
    const filter = settings[key]
    // These two work without mipmaps. The other filters become linear, the nearest kinds among
    // them.
    if (filter === undefined || filter === NearestFilter || filter === LinearFilter) return
    settings[key] = LinearFilter
    const place = `${halvixId ? ` halvixId=${halvixId}` : ''}${materialPointer ? ` material=${materialPointer}` : ''}`
    sceneLogger.warn(`[textureSampling] generateMipmaps=false: ${key} downgraded to linear.${place}`)
  }
}

export function parseTextureQuality(value: unknown): QualityTier | null {
  const named = QUALITY_NAMES.indexOf(kindKey(value))
  // Names are tried before numbers, so 'HIGH' gives 3 and 2 gives 2. A blank string is not passed
  // to numeric and ends up as null rather than as a tier.
  const tier = named >= 0 ? named : trimmed(value) || typeof value === 'number' ? numeric(value) : undefined
  // Fractions and numbers outside 0 to 3 are no tier: 2.5 and 4 both give null.
  return tier === 0 || tier === 1 || tier === 2 || tier === 3 ? tier : null
}

/** The same material record with its sampling fields as they are stored. */
export function normalizeMaterialSampling(material: JsonRecord) {
  const stored = { ...material }
  // Being switched off outranks a quality given beside it: textureSampling 'off' with
  // textureQuality 3 is stored as quality 0.
  if (isSwitchedOff(stored.textureSampling)) {
    stored.textureQuality = 0
    delete stored.textureSampling
  }
  const tier = parseTextureQuality(stored.textureQuality)
  if (tier === null) delete stored.textureQuality
  else stored.textureQuality = tier
  // Quality 0 already says that the policy is off, so a textureSampling of any other value is
  // redundant and goes too.
  if (tier === 0) delete stored.textureSampling
  // Only constants are replaced. A filter given as a string stays as written, since readFilter
  // ignores case anyway.
  for (const key of ['minFilter', 'magFilter'])
    for (const [name, filter] of FILTERS) if (stored[key] === filter) stored[key] = name
  return stored
}

const isSwitchedOff = (value: unknown) => value === false || value === 'off' || value === 'none'

const isUntouched = (settings: SamplingSettings) => Object.keys(settings).length === 0

/**
 * Fields that were not given are absent from the result, not undefined; isUntouched counts keys
 * and relies on that.
 */
function readSettings(fields: JsonRecord): SamplingSettings {
  // A generateMipmaps of null counts as not given, and any other value but true as false. The
  // field anisotropy goes before textureAnisotropy, and either is clamped: 0 gives 1 and 32 gives
  // 16.
  const { generateMipmaps, textureAnisotropy, colorSpace } = fields
  const anisotropy = finite(fields.anisotropy) ?? finite(textureAnisotropy)
  return withoutUndefined({
    generateMipmaps: generateMipmaps == null ? undefined : generateMipmaps === true,
    minFilter: readFilter(fields.minFilter),
    magFilter: readFilter(fields.magFilter),
    anisotropy: anisotropy === undefined ? undefined : clamp(anisotropy, 1, MOST_ANISOTROPY),
    colorSpace: kindKey(colorSpace) || undefined,
  })
}

/**
 * Accepts a three.js constant or a name in any case. An unknown value gives undefined, as if the
 * field were absent.
 */
function readFilter(value: unknown) {
  for (const [name, filter] of FILTERS)
    if (filter === value || name.toLowerCase() === kindKey(value)) return filter
}
