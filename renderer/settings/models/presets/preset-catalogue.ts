import { PRESET_API_DOMAINS } from '#contracts/models/vendor-addresses'
import { BUILTIN_PRESETS, CUSTOM_PRESET } from './builtin-presets.ts'
import type { TextProviderPreset } from './preset.ts'
import { SERVICE_PRESETS } from './service-presets.ts'
import { SIGN_IN_PRESETS } from './sign-in-presets.ts'

const PRESET_FAMILY_ALIASES: Record<string, string> = { 'Astron Coding Plan': 'Astron' }
const LOOPBACK = ['localhost', '127.0.0.1', '[::1]']

/** All presets that can be used. Rows for the same address and protocol are one, in the place of the first. */
export const PRESET_CATALOGUE = assemble([...BUILTIN_PRESETS, ...SERVICE_PRESETS, ...SIGN_IN_PRESETS])

export const presetById = (id?: string) => PRESET_CATALOGUE.find(preset => preset.id === id)

function assemble(rows: TextProviderPreset[]) {
  const entries = new Map<string, TextProviderPreset>()
  for (const row of rows) {
    // an account brings its own address
    if (row !== CUSTOM_PRESET && !row.authMode && !isTrustedPresetUrl(row.apiUrl)) continue
    const key = [row.apiUrl, row.protocol, row.oauthProvider ?? 'api-key'].join('|')
    const first = entries.get(key)
    const models = new Map([...(first?.models ?? []), ...row.models].map(card => [card.id, card]))
    entries.set(key, {
      ...first,
      ...row,
      id: (first ?? row).id,
      family: PRESET_FAMILY_ALIASES[row.family] ?? row.family,
      models: [...models.values()],
    })
  }
  return [...entries.values()]
}

/** A key that is typed into a preset goes to a known vendor, or stays on this machine. */
export function isTrustedPresetUrl(address: string) {
  const url = URL.parse(address)
  if (!url || url.username || url.password || url.search || url.hash) return false
  if (url.protocol === 'http:') return LOOPBACK.includes(url.hostname)
  return (
    url.protocol === 'https:' && PRESET_API_DOMAINS.some(domain => `.${url.hostname}`.endsWith(`.${domain}`))
  )
}
