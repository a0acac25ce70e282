/*
 * Applies a document's path settings and cross-origin mode to a three.js loader and returns that
 * same loader, so that a load call can follow directly.
 */
import { trimmed } from '#renderer/scene-engine/basics/values'
import type { Loader, LoadingManager } from 'three'
import { withEndSlash } from '#renderer/scene-engine/assets/asset-urls'

/** Where a loader looks for files, as a document says it. */
export type LoaderSettings = {
  path?: unknown
  resourcePath?: unknown
  crossOrigin?: unknown
  /**
   * Not applied by setUpLoader: the caller hands it to the loader's constructor.
   */
  loadingManager?: LoadingManager
}

export function setUpLoader<T extends Loader<unknown, never>>(loader: T, settings: LoaderSettings) {
  loader
    .setPath(withEndSlash(trimmed(settings.path)))
    .setResourcePath(withEndSlash(trimmed(settings.resourcePath)))
  // Anything but text leaves the loader's default mode in place.
  if (typeof settings.crossOrigin === 'string') loader.setCrossOrigin(settings.crossOrigin)
  return loader
}
