// Light units have changed between revisions of the rendering library; a document may say which it was written for.
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { finite, isFiniteNumber, kindKey, recordOf, trimmed } from '#renderer/scene-engine/basics/values'

/**
 * The blocks may be handed over by themselves or inside sceneJsonRoot; effectiveRevision looks in
 * both places.
 */
export type RevisionContext = {
  /** What the library reports. */
  libraryRevision?: string
  sceneJsonRoot?: JsonRecord
  sceneConfig?: JsonRecord
  worldInfo?: JsonRecord
}

const NATIVE_REVISION = 184
const OLDEST_SUPPORTED = 179
const PHYSICAL_UNITS = new Set(['physical', 'candela', 'lux', 'irradiance'])

/**
 * Searched from the top for the first upTo that is not exceeded, so the entries must stay in
 * ascending order. Infinity makes sure that one is found.
 */
const LIGHT_TIERS = [
  { id: 'baseline153', upTo: 154, physicalPointFactor: 1 / 28000 },
  { id: 'r155lights', upTo: 168 },
  { id: 'r169controls', upTo: 183 },
  { id: 'latest', upTo: Infinity },
]

/** Asked once for each load, which is when the warnings are given. */
export function resolveRendererRevisionSupport(context: RevisionContext = {}) {
  const revision = effectiveRevision(context)
  // When the library reports nothing readable, this equals the revision in use, so no difference
  // is announced.
  const own = readRevision(context.libraryRevision) ?? revision
  if (own !== revision)
    sceneLogger.warn(
      `[halvix] declared revision r${revision} differs from the library's r${own}; using the declared one`,
    )
  // Revisions 179 to 183 need compatibility and 184 is native. Older and newer ones alike, such as
  // 178 and 185, are unsupported and get a warning but no error.
  const needsCompat = revision >= OLDEST_SUPPORTED && revision < NATIVE_REVISION
  const tier = revision === NATIVE_REVISION ? 'native' : needsCompat ? 'compat' : 'unsupported'
  if (tier === 'unsupported')
    sceneLogger.warn(
      `[halvix] revision r${revision} is outside the supported range r${OLDEST_SUPPORTED} to r${NATIVE_REVISION}; behaviour is not guaranteed`,
    )
  return { tier, needsCompat, revision }
}

export function resolveLightIntensity(light: JsonRecord, context: RevisionContext = {}) {
  // A missing or unreadable intensity counts as 1.
  const intensity = finite(light.intensity) ?? 1
  const unit = kindKey(light.unit ?? light.intensityUnit)
  const revision = effectiveRevision(context)
  const factor = LIGHT_TIERS.find(tier => revision <= tier.upTo)?.physicalPointFactor
  // Only the oldest tier, up to 154, has a factor. There a physical point or spot light of 28000
  // becomes 1, and other lights keep their number. This branch returns before the warnings about
  // units.
  if (factor) {
    const physical = PHYSICAL_UNITS.has(unit) || light.physical === true
    return physical && ['point', 'spot'].includes(kindKey(light.type)) ? intensity * factor : intensity
  }
  // From revision 155 on the number is returned as it is, and a unit can at most cause a warning.
  if (unit === 'legacy' || light.legacy === true)
    sceneLogger.warn(
      '[halvix] the legacy light unit is not converted on this revision; using the intensity as it is:',
      light.type,
      intensity,
    )
  else if (unit && !PHYSICAL_UNITS.has(unit))
    sceneLogger.warn('[halvix] unknown light intensity unit, using raw intensity:', unit, light.type)
  return intensity
}

/**
 * What the document declares goes before what the library reports, and 184 is the last resort. The
 * first sceneConfig present is the one asked: if it names no threeRevision, the search moves on to
 * worldInfo, not to another sceneConfig.
 */
function effectiveRevision({ libraryRevision, sceneJsonRoot, sceneConfig, worldInfo }: RevisionContext) {
  const declaredIn = (block: unknown) => readRevision(recordOf(block).threeRevision)
  return (
    declaredIn(sceneConfig ?? sceneJsonRoot?.sceneConfig ?? worldInfo?.sceneConfig) ??
    declaredIn(worldInfo ?? sceneJsonRoot?.worldInfo) ??
    readRevision(libraryRevision) ??
    NATIVE_REVISION
  )
}

function readRevision(value: unknown) {
  if (isFiniteNumber(value)) return Math.trunc(value)
  // Accepts 'r155', 'R155' and '155'. Text with anything more, such as '155dev', does not match
  // and counts as no revision, so the next source is tried.
  return finite(Number(/^r?(\d+)$/i.exec(trimmed(value))?.[1]))
}
