/*
 * Loads a scene's background and environment from its hints, and sees to it that their GPU
 * resources are freed later. A deploy that can wait takes the asynchronous path; one that can't
 * applies only what needs no loading. The background is set first, then the environment, which
 * needs a renderer because its image is prefiltered into a light map. What was loaded is then
 * handed to a single disposer kept with the scene. The scene may be disposed during a load, so
 * this is asked again after the waits.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { normalizeAssetUrl } from '#renderer/scene-engine/assets/asset-urls'
import { setUpLoader, type LoaderSettings } from '#renderer/scene-engine/complete/assets/loader-settings'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { trimmed, withoutUndefined } from '#renderer/scene-engine/basics/values'
import type { SceneDeploy } from '#renderer/scene-engine/load/deploy-scene'
import {
  applySceneBackdropSync,
  backdropTypeOf,
  backgroundColorOf,
  disposeBackdrop,
  needsAsyncBackdrop,
} from '#renderer/scene-engine/runtime/backdrop'
import { keepInUserData } from '#renderer/scene-engine/scope/attached-record'
import { boundContextOf } from '#renderer/scene-engine/scope/context-binding'
import { PMREMGenerator, Texture, type Scene, type WebGLRenderer } from 'three'
import { HDRLoader } from 'three/addons/loaders/HDRLoader.js'
import { loadPanorama, naming, owned, refuse } from './backdrop-images.ts'
import { loadCubeBackground } from './cube-background.ts'

type Loaded = { texture: Texture; dispose(): void }

export function deployBackdrop({ scene, target, normalized: { sceneHints }, options, waiting }: SceneDeploy) {
  if (waiting) return applySceneBackdrop(scene, sceneHints, target.renderer)
  if (!needsAsyncBackdrop(sceneHints)) return applySceneBackdropSync(scene, sceneHints, options)
  // A caller that can't wait gets an error in strict mode; otherwise the scene goes on with
  // neither background nor environment from these hints.
  if (options.strict)
    throw new Error(
      '[createJsonSceneSimple] scene background/environment requires async loading; use createJsonScene or a solid-color background',
    )
  sceneLogger.warn('[createJsonSceneSimple] skipped async background/environment')
}

/** Gives the scene its background and its image-based light. Fails when an image does. */
export async function applySceneBackdrop(
  scene: Scene,
  hints: JsonRecord,
  renderer?: WebGLRenderer | null,
  options: LoaderSettings = {},
) {
  const { path, resourcePath, crossOrigin } = hints
  // Options win over the hints, but one that is undefined must not wipe out a hint, so those are
  // removed first.
  const settings = { path, resourcePath, crossOrigin, ...withoutUndefined(options) }
  // A scene that has no bound context counts as still in use.
  const isGone = () => boundContextOf(scene)?.disposed === true
  const loaded: Loaded[] = []
  try {
    // A key that is present but null or blank clears the background, while a missing key leaves it
    // alone.
    if ('background' in hints) {
      const texture = (scene.background = await resolveSceneBackground(hints.background, settings))
      // A plain color holds no GPU resource, so only textures are noted for disposal.
      if (texture instanceof Texture) loaded.push({ texture, dispose: () => texture.dispose() })
    }
    if (!('environment' in hints) || isGone()) return
    if (!renderer) return void refuse('environment configured but renderer missing; skipped')
    const environment = await resolveSceneEnvironment(hints.environment, renderer, settings, isGone)
    if (environment) loaded.push(environment)
    scene.environment = environment?.texture ?? scene.environment
  } finally {
    // Runs on early returns and errors too: when the environment fails, a background that did load
    // still gets its disposer. If the scene was disposed meanwhile, the backdrop is freed at once,
    // for no later disposal can be counted on. With nothing loaded, the disposer already kept is
    // left as it is.
    if (loaded.length > 0) own(scene, loaded)
    if (isGone()) disposeBackdrop(scene)
  }
}

async function resolveSceneBackground(spec: unknown, settings: LoaderSettings = {}) {
  // Plain text is read as a color, and anything else that isn't a record gives no background.
  if (!isRecord(spec)) return trimmed(spec) ? backgroundColorOf(spec) : null
  const type = backdropTypeOf(spec)
  if (type === 'color') return backgroundColorOf(spec)
  if (type === 'cube') return loadCubeBackground(spec, settings)
  if (type === 'equirect')
    return trimmed(spec.url) ? loadPanorama(spec, settings) : refuse('equirect missing url')
  return refuse(type ? `unsupported background.type: ${type}` : 'background object missing type; ignored')
}

/** `isGone` is asked once the image is there: a disposed renderer must not be put to work again. */
async function resolveSceneEnvironment(
  spec: unknown,
  renderer: WebGLRenderer | null,
  settings: LoaderSettings = {},
  isGone = () => false,
) {
  if (spec == null || spec === '') return null
  if (!renderer) return refuse('environment requires a WebGLRenderer')
  if (!isRecord(spec)) return refuse('environment must be an object')
  const source = await loadEnvironmentImage(spec, settings)
  return source && !isGone() ? prefilter(source, renderer) : null
}

function loadEnvironmentImage(spec: JsonRecord, settings: LoaderSettings) {
  const type = backdropTypeOf(spec)
  const url = normalizeAssetUrl(spec.url)
  if (type === 'equirect')
    return url ? loadPanorama(spec, settings) : refuse('environment equirect missing url')
  // Both spellings mean the same high-dynamic-range image, which needs its own loader; an ordinary
  // panorama goes through the texture loader.
  if (type !== 'equirect-hdr' && type !== 'hdr-equirect')
    return refuse(`unsupported environment.type: ${type || '(empty)'}`)
  if (!url) return refuse('equirect-hdr missing url')
  return naming(url, setUpLoader(new HDRLoader(settings.loadingManager), settings).loadAsync(url))
}

/** Only the finished map is kept. */
function prefilter(source: Texture, renderer: WebGLRenderer): Loaded {
  const generator = new PMREMGenerator(renderer)
  try {
    const target = generator.fromEquirectangular(source)
    // The render target is disposed, not just its texture, since the target owns the framebuffer
    // as well.
    return { texture: owned(target.texture), dispose: () => target.dispose() }
  } finally {
    // Freed even when the prefiltering throws. The source is no longer needed once the map has
    // been rendered from it.
    generator.dispose()
    source.dispose()
  }
}

function own(scene: Scene, loaded: Loaded[]) {
  // The earlier backdrop has to go before the new disposer is stored under the key.
  disposeBackdrop(scene)
  keepInUserData(scene, 'halvixBackdropDisposable', {
    dispose() {
      for (const { texture, dispose } of loaded.toReversed()) {
        dispose()
        // The new textures are already in the scene when an older backdrop is disposed, so a slot
        // is emptied only if it still holds the texture being freed.
        if (scene.background === texture) scene.background = null
        if (scene.environment === texture) scene.environment = null
      }
    },
  })
}
