import { recordOf, trimmed } from '#renderer/scene-engine/basics/values'
import type { SceneDeploy } from '#renderer/scene-engine/load/deploy-scene'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'

const LIB_SCHEME = 'lib://'

/** What follows "lib://"; nothing for any other text. */
export function libTokenOf(reference: unknown) {
  const text = trimmed(reference)
  return text.toLowerCase().startsWith(LIB_SCHEME) ? text.slice(LIB_SCHEME.length).trim() : undefined
}

export function getRecordTextureUrl(material: unknown, scope?: Scope) {
  const url = trimmed(recordOf(material).textureUrl)
  const token = libTokenOf(url)
  return token === undefined ? url || null : completeContext(scope).assetRegistry.resolveLibTokenToUrl(token)
}

export const hasRecordTexture = (material: unknown, scope?: Scope) =>
  getRecordTextureUrl(material, scope) !== null

function clearAssetRegistry(scope?: Scope) {
  const { assetRegistry, textureUrlCache } = completeContext(scope)
  assetRegistry.clear()
  textureUrlCache.clear()
}

/** Before anything is built, so that every reference can be resolved. */
export function prepareAssetLibrary({ runtimeContext, normalized, reset }: SceneDeploy) {
  // Without a reset, entries of earlier deploys stay resolvable beside the new ones.
  if (reset) clearAssetRegistry(runtimeContext)
  const { assetRegistry, textureUrlCache } = completeContext(runtimeContext)
  textureUrlCache.configureForDeploy(normalized)
  assetRegistry.registerAssetLibrary(normalized.assetLibrary)
}
