import { isRecord, type JsonRecord } from '#contracts/json'
import { overlay, recordOf, safeEntries, trimmed } from '#renderer/scene-engine/basics/values'
import type { Texture } from 'three'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    textureUrlCache: ReturnType<typeof createTextureUrlCache>
  }
}

/** The first texture made for each address, of which later ones are cheap clones. Off unless the document asks. */
export function createTextureUrlCache() {
  const textures = new Map<string, Texture>()
  let enabled = false
  return {
    configureForDeploy({ sceneConfig, worldInfo }: { sceneConfig?: unknown; worldInfo?: unknown }) {
      enabled = recordOf(resolveSceneExtensions(sceneConfig, worldInfo).assetLibrary).textureUrlCache === true
      if (!enabled) textures.clear()
    },
    isEnabled: () => enabled,
    rememberCanonicalTexture(url: unknown, texture: Texture) {
      if (enabled && trimmed(url) && !textures.has(trimmed(url))) textures.set(trimmed(url), texture)
    },
    getCanonicalTexture: (url: unknown) => textures.get(trimmed(url)) ?? null,
    clear: () => textures.clear(),
  }
}

export const resolveSceneExtensions = (sceneConfig: unknown, worldInfo: unknown) =>
  mergeExtensionBlocks(recordOf(worldInfo).extensions, recordOf(sceneConfig).extensions)

/** Later blocks win; two records under one key are merged, one level deep. */
function mergeExtensionBlocks(...blocks: unknown[]) {
  const merged: JsonRecord = {}
  for (const [key, value] of blocks.flatMap(safeEntries))
    merged[key] = isRecord(value) && isRecord(merged[key]) ? overlay(merged[key], value) : value
  return merged
}
