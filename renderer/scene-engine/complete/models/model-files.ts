// Which file a record's model is, and where.
import { normalizeAssetUrl } from '#renderer/scene-engine/assets/asset-urls'
import { sharedLoadingManager } from '#renderer/scene-engine/complete/assets/loading-status'
import { kindKey, trimmed } from '#renderer/scene-engine/basics/values'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { FileLoader } from 'three'

/** What an objType can say besides naming a file type. */
const OBJECT_KINDS = new Set(
  `externalmodel skinned points particles particle plane wind line heatmap infopanel sprite tube instanced domain group
    audio`.split(/\s+/),
)
/** The extensions of a whole scene in one file. */
export const ARCHIVES = new Set(['hvz', 'halvix', 'hvson', 'zip'])

/** Empty where neither the record nor the path's extension tells. */
export function resolveModelFileType({ modelFileType, fileType, objType, modelPath }: ObjectRecord) {
  const named = [modelFileType, fileType, objType].map(kindKey).find(type => type && !OBJECT_KINDS.has(type))
  return named ?? extensionOf(modelPath)
}

/** A whole scene in one file. Its type may be said, or be the extension, but not the record's kind. */
export function isArchiveModelRecord({ modelFileType, fileType, modelPath }: ObjectRecord) {
  const named = [modelFileType, fileType, extensionOf(modelPath)].map(kindKey)
  return ARCHIVES.has(named.find(type => type && type !== 'externalmodel') ?? '')
}

export function extensionOf(path: unknown) {
  return /\.([a-z\d]+)$/i.exec(trimmed(path).split(/[?#]/, 1)[0] ?? '')?.[1]?.toLowerCase() ?? ''
}

/** The address of a path that stands in a file at `base`. */
export function resolveAssetUrl(base: string, path: unknown) {
  const written = trimmed(path)
  if (!written || /^(data:|blob:|(https?:|lib:)?\/\/)/i.test(written)) return written
  const mapped = normalizeAssetUrl(written)
  if (mapped !== written) return mapped
  try {
    const page = globalThis.document?.baseURI
    return new URL(written, base ? new URL(base, page) : page).href
  } catch {
    const relative = written.replace(/^\.\//, '')
    return base ? `${base.replace(/\/$/, '')}/${relative}` : written
  }
}

/** Up to and including the last "/". */
export function urlFolder(path: unknown) {
  const url = resolveAssetUrl('', path).split(/[?#]/, 1)[0] ?? ''
  return url && (url.includes('/') ? url.slice(0, url.lastIndexOf('/') + 1) : './')
}

export const uniqueUrls = (urls: unknown[]) => [...new Set(urls.map(trimmed).filter(Boolean))]

export const loadText = async (url: string) =>
  String(await new FileLoader(sharedLoadingManager).loadAsync(url))
