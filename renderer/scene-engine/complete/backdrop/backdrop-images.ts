/*
 * Holds the steps that the backdrop loaders share: warning about a bad description, naming the
 * address in a load failure, marking textures, choosing a color space and building addresses. A
 * description that is refused gives null, so the caller can go on without it, while a failed load
 * rejects with the address in its message and the first error as its cause.
 */
import type { JsonRecord } from '#contracts/json'
import { normalizeAssetUrl, withEndSlash } from '#renderer/scene-engine/assets/asset-urls'
import { setUpLoader, type LoaderSettings } from '#renderer/scene-engine/complete/assets/loader-settings'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { kindKey, trimmed } from '#renderer/scene-engine/basics/values'
import {
  EquirectangularReflectionMapping,
  LinearSRGBColorSpace,
  SRGBColorSpace,
  TextureLoader,
  type Texture,
} from 'three'

/** A backdrop that is badly described is skipped; one that can't be loaded fails. */
export function refuse(problem: string) {
  sceneLogger.warn(`sceneBackdropResolver: ${problem}`)
  return null
}

/** A failed image gives only an event, which doesn't say what failed. */
export const naming = <T>(url: string, loading: Promise<T>) =>
  loading.catch(cause => {
    throw new Error(`sceneBackdropResolver: failed to load ${url}`, { cause })
  })

export function owned<T extends Texture>(texture: T) {
  texture.userData.halvixOwnedBackdrop = true
  return texture
}

export const colorSpaceOf = (spec: JsonRecord) =>
  kindKey(spec.colorSpace) === 'linear' ? LinearSRGBColorSpace : SRGBColorSpace

export async function loadPanorama(spec: JsonRecord, settings: LoaderSettings) {
  const url = normalizeAssetUrl(spec.url)
  const texture = await naming(
    url,
    setUpLoader(new TextureLoader(settings.loadingManager), settings).loadAsync(url),
  )
  texture.mapping = EquirectangularReflectionMapping
  texture.colorSpace = colorSpaceOf(spec)
  return owned(texture)
}

export function resolveBackdropImageUrl(reference: unknown, { path, resourcePath }: LoaderSettings) {
  const url = normalizeAssetUrl(reference)
  // With resourcePath "assets/" and path "sky/", a normalized "/a.png" becomes "assets/sky/a.png".
  // The leading slash is dropped so that it isn't doubled. Web, data and blob addresses are
  // complete already and get no prefix.
  const prefix = withEndSlash(trimmed(resourcePath)) + withEndSlash(trimmed(path))
  return !prefix || /^(https?:\/\/|data:|blob:)/i.test(url) ? url : prefix + url.replace(/^\//, '')
}
