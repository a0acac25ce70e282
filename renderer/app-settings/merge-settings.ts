import { isRecord, listOf, recordOf, sameJson } from '#contracts/json'
import { readGeneral, readUi, type AppSettings } from './section-views.ts'

/** What is stored, with all that has changed on the page since it began with `base`. */
export function mergeSettings(stored: AppSettings, base: AppSettings, current: AppSettings): AppSettings {
  // some changes store all of a section as it was shown, which is no choice of the user's
  const shown: AppSettings = {
    ...base,
    ui: { ...recordOf(base.ui), ...readUi(base) },
    general: { ...recordOf(base.general), ...readGeneral(base) },
  }
  const changed = Object.entries(current).filter(([name, section]) => !sameJson(section, base[name]))
  const merged = changed.map(([name, section]) => [name, merge(stored[name], shown[name], section)])
  return { ...stored, ...Object.fromEntries(merged) }
}

/** A section's values, and what one of them holds by name, like the shortcuts. */
const DEPTH = 2

function merge(stored: unknown, base: unknown, current: unknown, depth = DEPTH): unknown {
  if (sameJson(base, current)) return stored
  if (!depth) return current
  if (isRecord(stored) && isRecord(current)) {
    const before = recordOf(base)
    const values = Object.entries(current).map(([key, value]) => [
      key,
      merge(stored[key], before[key], value, depth - 1),
    ])
    return { ...stored, ...Object.fromEntries(values) }
  }
  if (!Array.isArray(stored) || !Array.isArray(current)) return current
  // such as the prompts that the user has saved
  const known = [...current, ...listOf(base)]
  return [...current, ...stored.filter(item => !known.some(other => sameJson(item, other)))]
}
