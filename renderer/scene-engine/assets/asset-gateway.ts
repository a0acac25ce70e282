import { isRecord, type JsonRecord } from '#contracts/json'
import { kindKey, trimmed } from '#renderer/scene-engine/basics/values'
import { withEndSlash } from './asset-urls.ts'

export type AssetInfo = { kind: string; key: string; parent: unknown; payload: unknown }

/** A proxy through which a host has a scene's remote files fetched. */
export type AssetGateway = {
  enabled?: boolean
  resolveUrl?: (url: string, info: AssetInfo) => string | null | undefined
  endpoint?: string
  baseUrl?: string
}

/** The keys that name a file, and what kind of file. */
const ASSET_URL_KEYS = new Map<string, (record: JsonRecord) => string>([
  ['textureUrl', record => (kindKey(record.textureKind) === 'video' ? 'video' : 'image')],
  ['videoUrl', () => 'video'],
  ['audioUrl', () => 'audio'],
  ['modelPath', () => 'model'],
  ['fontJsonUrl', () => 'binary'],
  ['environmentUrl', () => 'binary'],
  ['hdrUrl', () => 'binary'],
  ['url', record => kindKey(record.assetKind) || 'json'],
])

/** Rewrites every remote address in place, once, although many lists share a record. */
export function rewriteAssetUrls<T>(payload: T, gateway?: AssetGateway) {
  const seen = new Set<unknown>()
  if (gateway && gateway.enabled !== false) walk(payload, null, gateway)
  return payload

  function walk(value: unknown, parent: unknown, gateway: AssetGateway) {
    if (typeof value !== 'object' || seen.has(value)) return
    seen.add(value)
    if (Array.isArray(value)) for (const entry of value) walk(entry, parent, gateway)
    if (!isRecord(value)) return
    for (const [key, field] of Object.entries(value)) {
      const kind = ASSET_URL_KEYS.get(key)?.(value)
      if (kind && /^https?:\/\//i.test(trimmed(field)))
        value[key] = resolveGatewayUrl(trimmed(field), { kind, key, parent, payload }, gateway)
      else walk(field, value, gateway)
    }
  }
}

function resolveGatewayUrl(url: string, info: AssetInfo, { resolveUrl, endpoint, baseUrl }: AssetGateway) {
  if (resolveUrl) {
    try {
      return resolveUrl(url, info) || url
    } catch {
      return url // the file may still be reachable directly
    }
  }
  if (!trimmed(baseUrl)) return url
  const proxied = new URL(endpoint || '/v1/assets/proxy', withEndSlash(trimmed(baseUrl)))
  proxied.searchParams.set('url', url)
  proxied.searchParams.set('kind', info.kind)
  return proxied.href
}
