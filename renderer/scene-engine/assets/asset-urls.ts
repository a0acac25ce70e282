import { kindKey, recordOf, trimmed } from '#renderer/scene-engine/basics/values'
import type { SceneDocument } from '#renderer/scene-engine/document/scene-document'

export type AssetBaseOptions = { assetsBase?: string | null; assetsBaseMode?: string | null }

const LOCAL_ROOT = '/assets'
const CDN_BASE = withoutEndSlash(import.meta.env?.VITE_HALVIX_ASSETS_CDN)

/** Under which roots a path that begins with "/assets/" is tried, by the mode. */
const ROOTS: [modes: string[], roots: (base: string) => string[]][] = [
  [['base-only', 'base'], base => [base]],
  [['local-only', 'local'], () => [LOCAL_ROOT]],
  [['cdn-only', 'cdn'], () => [CDN_BASE]],
  [['cdn-first'], () => [CDN_BASE, LOCAL_ROOT]],
]

/** One for each load that is running and has asked for one; later ones win. */
const overrides = new Set<{ base: string; mode: string }>()

/** The address to fetch for a file that a document names; empty where there is none. */
export const normalizeAssetUrl = (reference: unknown) => assetUrlCandidates(reference)[0] ?? ''

export function assetUrlCandidates(reference: unknown) {
  const url = trimmed(reference)
  if (!url.startsWith(`${LOCAL_ROOT}/`)) return url ? [url] : []
  const path = url.slice(LOCAL_ROOT.length).replace(/^\/+/, '')
  const inForce = [...overrides]
  const base = inForce.findLast(override => override.base)?.base ?? LOCAL_ROOT
  const mode = inForce.at(-1)?.mode ?? 'base-first'
  const roots = ROOTS.find(([modes]) => modes.includes(mode))?.[1](base) ?? [base, CDN_BASE]
  return [...new Set(roots)].filter(Boolean).map(root => (path ? `${root}/${path}` : root))
}

/** Gives the function that ends the override. Overlapping ones may end in any order. */
export function installAssetBaseOverride(document?: SceneDocument, options: AssetBaseOptions = {}) {
  const config = recordOf(recordOf(document).sceneConfig)
  const mode = options.assetsBaseMode ?? config.assetsBaseMode
  const override = { base: withoutEndSlash(options.assetsBase ?? config.assetsBase), mode: kindKey(mode) }
  if (override.base || typeof mode === 'string') overrides.add(override)
  return () => void overrides.delete(override)
}

export function withEndSlash(folder: string) {
  return !folder || folder.endsWith('/') ? folder : `${folder}/`
}

function withoutEndSlash(root: unknown) {
  return trimmed(root).replace(/\/+$/, '')
}
