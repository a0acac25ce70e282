/**
 * Holds the built-in tags and reduces input of unknown shape to distinct tag ids.
 */
export type AssetTag = { id: string; label: string; builtin?: boolean }

export const BUILTIN_ASSET_TAGS = [
  { id: 'builtin:character', label: '角色', builtin: true },
  { id: 'builtin:scene', label: '场景', builtin: true },
  { id: 'builtin:object', label: '物品', builtin: true },
  { id: 'builtin:style', label: '风格', builtin: true },
  { id: 'builtin:sound', label: '音效', builtin: true },
] as const satisfies AssetTag[]

/** The usable tag ids in whatever a file or a request gives. */
export function assetTagIds(value: unknown): string[] {
  if (!Array.isArray(value)) return []
  // Repeats go before the cut, so they use up none of the 24 places.
  return [...new Set(value.filter(id => typeof id === 'string' && /^[\w:-]{1,80}$/.test(id)))].slice(0, 24)
}
