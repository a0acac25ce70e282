/*
 * Keeps the assets a document declares, so that records can refer to them by id or name, and keeps
 * geometries and materials that several records share. Registering sorts each entry by kind,
 * reduces it to the fields that kind can hold, and stores it under kind and id. The resolve calls
 * look a token up within one kind and give null when it isn't found. The shared instances live in
 * two separate caches with keys of their own, and clearing the registry empties them too.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { kindKey, recordsOf, trimmed } from '#renderer/scene-engine/basics/values'
import type { BufferGeometry, Material } from 'three'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    assetRegistry: ReturnType<typeof createAssetRegistry>
  }
}

type AssetContent = { url?: string; geometry?: JsonRecord; material?: JsonRecord; source?: string }
export type AssetKind = keyof typeof CONTENT
export type AssetLibraryEntry = AssetContent & { assetKind: AssetKind; name: string }

/**
 * Gives the text as written, so that source code keeps its leading and trailing white space;
 * firstUrl trims it.
 */
const firstText = (...values: unknown[]) => values.find((value): value is string => trimmed(value) !== '')
const firstUrl = (...values: unknown[]) => firstText(...values)?.trim()
/**
 * A shallow copy: top-level changes to the declared record don't reach the registry, but nested
 * objects are still shared.
 */
const copyOf = (value: unknown) => (isRecord(value) ? { ...value } : undefined)
const sourceOf = ({ source, code, text, value }: JsonRecord) => firstText(source, code, text, value)

/** What an entry of each kind holds. One that holds nothing is ignored. */
const CONTENT = {
  texture: entry => ({ url: firstUrl(entry.url, entry.textureUrl, entry.src) }),
  geometryPreset: entry => ({
    geometry: copyOf(entry.geometry),
    url: firstUrl(entry.url, entry.geometryUrl),
  }),
  materialPreset: entry => ({ material: copyOf(entry.material) }),
  shaderSource: entry => ({ source: sourceOf(entry), url: firstUrl(entry.url, entry.shaderUrl) }),
  eventScript: entry => ({ source: sourceOf(entry), url: firstUrl(entry.url, entry.scriptUrl) }),
} satisfies Record<string, (entry: JsonRecord) => AssetContent>

/**
 * An entry without a kind counts as a texture. Underscores are dropped before comparing, so
 * "geometry_preset" finds geometryPreset. An unknown kind gives undefined, and register then
 * ignores the entry.
 */
export function assetKindOf({ assetKind, resourceKind }: JsonRecord) {
  const written = kindKey(assetKind || resourceKind).replaceAll('_', '') || 'texture'
  return (Object.keys(CONTENT) as AssetKind[]).find(kind => kind.toLowerCase() === written)
}

/** The assets that a document declares once and names by "lib://", and the instances that its records share. */
export function createAssetRegistry() {
  const byId = new Map<string, AssetLibraryEntry>()
  const idsByName = new Map<string, string>()
  const geometries = createInstanceCache<BufferGeometry>()
  const materials = createInstanceCache<Material>()
  // The kind is part of the key, so a texture and a material preset may both have the id "wood":
  // they are kept as "texture:wood" and "materialPreset:wood".
  const keyOf = (kind: AssetKind, token: unknown) => `${kind}:${trimmed(token)}`

  function register(entry: JsonRecord) {
    const id = String(entry.halvixId ?? entry.id ?? '').trim()
    const assetKind = assetKindOf(entry)
    if (!id || !assetKind) return
    const content = CONTENT[assetKind](entry)
    // Checked before storing, so an empty entry can't replace a useful one that has the same id.
    if (!Object.values(content).some(Boolean)) return
    const name = trimmed(entry.name)
    // For a repeated id the last entry wins, but for a repeated name the first id keeps it. The
    // name leads to an id, not to an entry, so it also finds whatever is later registered under
    // that id.
    byId.set(keyOf(assetKind, id), { ...content, assetKind, name })
    if (name && !idsByName.has(keyOf(assetKind, name))) idsByName.set(keyOf(assetKind, name), id)
  }

  /** By id, else by name. */
  function resolve(kind: AssetKind, token: unknown) {
    if (!trimmed(token)) return null
    // An unknown name leaves a key with no id in it, and register refuses empty ids, so that
    // second lookup finds nothing.
    const entry = byId.get(keyOf(kind, token)) ?? byId.get(keyOf(kind, idsByName.get(keyOf(kind, token))))
    if (!entry) sceneLogger.warn(`[assetRegistry] lib://${kind} reference not found: "${trimmed(token)}"`)
    return entry ?? null
  }

  return {
    registerAssetLibrary: (list: unknown) => recordsOf(list).forEach(register),
    resolveLibTokenToUrl: (token: unknown) => resolve('texture', token)?.url ?? null,
    resolveLibTokenToGeometryPreset: (token: unknown) => resolve('geometryPreset', token),
    resolveLibTokenToMaterialPreset: (token: unknown) => resolve('materialPreset', token),
    resolveLibTokenToShaderSource: (token: unknown) => resolve('shaderSource', token),
    resolveLibTokenToEventScript: (token: unknown) => resolve('eventScript', token),
    // Looks for ids only: a name isn't tried, and a miss gives null without a warning.
    getAssetUrlById: (id: unknown) => byId.get(keyOf('texture', id))?.url ?? null,
    cacheSharedGeometryInstance: geometries.set,
    getSharedGeometryInstance: geometries.get,
    cacheSharedMaterialInstance: materials.set,
    getSharedMaterialInstance: materials.get,
    clear() {
      // The instances are only forgotten here, not disposed.
      for (const store of [byId, idsByName, geometries, materials]) store.clear()
    },
  }
}

function createInstanceCache<T>() {
  const instances = new Map<string, T>()
  return {
    // A blank key or a missing instance is ignored, and a later instance replaces the earlier one
    // under the same key.
    set: (key: unknown, instance?: T) =>
      void (trimmed(key) && instance && instances.set(trimmed(key), instance)),
    get: (key: unknown) => instances.get(trimmed(key)) ?? null,
    clear: () => instances.clear(),
  }
}
