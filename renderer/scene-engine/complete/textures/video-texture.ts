/*
 * Plays a film on a texture and redraws the scene for its frames. The video element is set up
 * first, then wrapped, repeated and sampled like a picture; after that, dispose is replaced so
 * that the element ends with the texture. The disposed flag links the frame callback, the playback
 * promise and the disposal.
 */
import type { JsonRecord } from '#contracts/json'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { VideoTexture } from 'three'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { TextureOptions } from './record-textures.ts'
import { applyTextureSampling } from './sampling.ts'
import { applyTextureRepeat } from './texture-kinds.ts'

/** Plays as soon as it can. Disposing it lets go of the film. */
export function createVideoTexture(material: JsonRecord, url: string, options: TextureOptions = {}) {
  // Object.assign sets fields in order, and setting src starts the fetch, so crossOrigin has to
  // come before it. Sound is off and looping is on unless the material says false; browsers
  // commonly refuse to autoplay with sound.
  const video = Object.assign(document.createElement('video'), {
    playsInline: true,
    muted: material.videoMuted !== false,
    loop: material.videoLoop !== false,
    crossOrigin: crossOriginOf(material, url),
    src: url,
  })
  const texture = trackDisposable(new VideoTexture(video))
  applyTextureRepeat(texture, material, options)
  applyTextureSampling(texture, 'imageMap', material, { runtimeScope: options.runtimeScope })
  texture.userData.halvixResolvedUrl = url
  const { view } = completeContext(options.runtimeScope)
  // Bound before dispose is replaced; calling texture.dispose inside the new one would recurse
  // without end.
  const disposeTexture = texture.dispose.bind(texture)
  let disposed = false
  texture.dispose = () => {
    disposed = true
    video.pause()
    video.removeAttribute('src')
    // With src gone, load() makes the element let go of its data.
    video.load()
    disposeTexture()
  }
  // after the texture's own, so that the frame is drawn with its new picture
  const showFrame = () => {
    if (disposed) return
    view?.invalidate?.()
    // A frame callback fires once, so it must be asked for again after each frame.
    video.requestVideoFrameCallback(showFrame)
  }
  video.requestVideoFrameCallback(showFrame)
  // A pending play() is rejected when the film is let go, so the warning is skipped once disposed.
  if (material.videoAutoplay !== false)
    video
      .play()
      .catch(error => disposed || sceneLogger.warn('[textureKind:video] video.play() failed:', url, error))
  return texture
}

function crossOriginOf({ videoCrossOrigin, crossOrigin }: JsonRecord, url: string) {
  // An unknown mode in videoCrossOrigin is passed over and crossOrigin is tried. Without either,
  // absolute addresses get 'anonymous', since WebGL refuses frames from another origin that were
  // loaded without CORS.
  const mode = [videoCrossOrigin, crossOrigin].find(
    value => value === 'anonymous' || value === 'use-credentials',
  )
  return mode ?? (/^(https?:)?\/\//i.test(url) ? 'anonymous' : null)
}
