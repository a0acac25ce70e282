/*
 * Narrows PRESET_CATALOGUE to what a filter asks for and groups the rest by family. A preset has
 * to meet every condition at once. The one with the id custom is left out whatever the filter
 * says.
 */
import { presetCategory, type TextProviderPreset } from './preset.ts'
import { PRESET_CATALOGUE } from './preset-catalogue.ts'

export type PresetAccess = 'oauth' | 'api' | 'local'
export type PresetFilter = { query: string; access: PresetAccess | 'all'; protocol: string }

/** The presets that pass the filter, by families in the order of their names. */
export function presetFamilies(
  { query, access, protocol }: PresetFilter,
  translate: (key: string) => string,
) {
  const wanted = query.trim().toLowerCase()
  // A text is found by its key as well as by its translation, and an empty query finds everything.
  const words = ({ family, label, variant, apiUrl, models }: TextProviderPreset) =>
    [
      family,
      label,
      variant,
      apiUrl,
      ...models.map(({ id }) => id),
      ...[family, label, variant].map(key => translate(key)),
    ]
      .join(' ')
      .toLowerCase()
  const kept = PRESET_CATALOGUE.filter(
    preset =>
      preset.id !== 'custom' &&
      (!protocol || preset.protocol === protocol) &&
      (access === 'all' || accessOf(preset) === access) &&
      words(preset).includes(wanted),
  )
  return [...Map.groupBy(kept, ({ family }) => family)]
    .map(([family, presets]) => ({ family, presets }))
    .sort((a, b) => a.family.localeCompare(b.family))
}

/**
 * An account decides first; the category only parts local from api.
 */
const accessOf = (preset: TextProviderPreset): PresetAccess =>
  preset.authMode ?? (presetCategory(preset) === 'local' ? 'local' : 'api')
