import type { JsonRecord } from '#contracts/json'
import { getRecordTextureUrl } from '#renderer/scene-engine/complete/assets/asset-library'
import { assetUrlCandidates } from '#renderer/scene-engine/assets/asset-urls'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { sharedLoadingManager } from '#renderer/scene-engine/complete/assets/loading-status'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { trimmed } from '#renderer/scene-engine/basics/values'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import { ImageLoader, Texture, type LoadingManager, type Material } from 'three'
import { createGifTexture } from './gif-texture.ts'
import { applyTextureSampling } from './sampling.ts'
import { applyTextureRepeat, textureKindOf, type RepeatOptions } from './texture-kinds.ts'
import { createVideoTexture } from './video-texture.ts'

export type TextureOptions = RepeatOptions & {
  runtimeScope?: Scope
  loadingManager?: LoadingManager
  /** What the log says when no address gives a picture; false for a guess. */
  complaint?: string | false
}

const arrivals = new WeakMap<Texture, Promise<unknown>>()

/** The picture, film or GIF that a material record names. It is there at once, and blank until its file arrives. */
export function createRecordTexture(material: JsonRecord | null | undefined, options: TextureOptions = {}) {
  const context = completeContext(options.runtimeScope)
  const written = getRecordTextureUrl(material, context)
  const candidates = assetUrlCandidates(written)
  const [url] = candidates
  if (!material || !url) return null
  const kind = textureKindOf(material)
  const make = { video: createVideoTexture, gif: createGifTexture, image: undefined }[kind]
  if (make) return make(material, url, { ...options, runtimeScope: context })

  const { textureUrlCache } = context
  const canonical = textureUrlCache.getCanonicalTexture(written)
  const texture = trackDisposable(new Texture())
  // only the picture is shared: where the first texture has been moved to is its own affair
  if (canonical) texture.source = canonical.source
  texture.userData.halvixResolvedUrl = canonical?.userData.halvixResolvedUrl ?? url
  applyTextureRepeat(texture, material, options)
  applyTextureSampling(texture, 'imageMap', material, { runtimeScope: context })
  const arrival = canonical ? shareImage(canonical, texture) : loadFirst(texture, candidates, options)
  arrivals.set(texture, arrival)
  arrival.then(
    () => context.view?.invalidate?.(),
    () => {}, // it is logged, and the object stands without its picture
  )
  if (!canonical) textureUrlCache.rememberCanonicalTexture(written, texture)
  return texture
}

/** Settles once the picture has arrived; films and GIFs have nothing to wait for. */
export const whenTextureLoads = async (texture: Texture) => arrivals.get(texture)

/** Until its picture has arrived, and if it never does, the materials have only their colour. */
export function showRecordTexture(
  fields: JsonRecord | undefined,
  materials: Material[],
  /** `looks` change along with the picture. */
  { looks, ...options }: TextureOptions & { looks?: object },
) {
  const context = completeContext(options.runtimeScope)
  const map = createRecordTexture(fields, options)
  if (!map) return
  const show = () => {
    if (context.disposed) return map.dispose()
    for (const material of materials) Object.assign(material, { map, needsUpdate: true }, looks)
  }
  whenTextureLoads(map).then(show, () => map.dispose())
}

async function shareImage(canonical: Texture, clone: Texture) {
  await arrivals.get(canonical)
  clone.userData.halvixResolvedUrl = canonical.userData.halvixResolvedUrl
  clone.needsUpdate = true
}

async function loadFirst(texture: Texture, urls: string[], { loadingManager, complaint }: TextureOptions) {
  const loader = new ImageLoader(loadingManager ?? sharedLoadingManager)
  let failure: unknown
  for (const url of urls) {
    try {
      texture.image = await loader.loadAsync(url)
      texture.userData.halvixResolvedUrl = url
      texture.needsUpdate = true
      return
    } catch (error) {
      failure = error
    }
  }
  if (complaint !== false) sceneLogger.error(trimmed(complaint) || 'Texture load failed:', urls[0], failure)
  throw new Error(`Texture load failed: ${urls[0]}`, { cause: failure })
}
