/*
 * Plays a GIF into the canvas behind a three.js texture. The texture is returned at once with a
 * canvas of one pixel, while play fetches the file, decodes it with the browser's ImageDecoder and
 * draws frame after frame. Both sides share an abort signal: disposing of the texture ends the
 * download, the decoder and the loop.
 */
import type { JsonRecord } from '#contracts/json'
import { normalizeAssetUrl } from '#renderer/scene-engine/assets/asset-urls'
import { trackDisposable } from '#renderer/scene-engine/assets/disposables'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { finite } from '#renderer/scene-engine/basics/values'
import { CanvasTexture } from 'three'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { TextureOptions } from './record-textures.ts'
import { applyUiTextureSampling } from './sampling.ts'
import { applyTextureRepeat } from './texture-kinds.ts'

const DEFAULT_FRAME_MS = 100

/** One picture of the animation at a time is decoded, so a long one costs no more memory than a short one. */
export function createGifTexture(material: JsonRecord, url: string, options: TextureOptions = {}) {
  const canvas = Object.assign(document.createElement('canvas'), { width: 1, height: 1 })
  const texture = trackDisposable(new CanvasTexture(canvas))
  applyTextureRepeat(texture, material, options)
  applyUiTextureSampling(texture, material, { runtimeScope: options.runtimeScope })
  texture.userData.halvixResolvedUrl = url
  const stop = new AbortController()
  const disposeTexture = texture.dispose.bind(texture)
  // Without the abort, the loop in play would go on decoding after the texture is gone. The
  // original method is bound beforehand because this assignment hides it.
  texture.dispose = () => {
    stop.abort()
    disposeTexture()
  }
  const { view } = completeContext(options.runtimeScope)
  const show = () => {
    texture.needsUpdate = true
    view?.invalidate?.()
  }
  // Not awaited, so the texture is there before its file. Once the signal is aborted, a rejection
  // is the expected end of playback and isn't logged.
  play(canvas, texture, show, material, normalizeAssetUrl(url), stop.signal).catch(
    error => stop.signal.aborted || sceneLogger.error('[textureKind:gif] decode/load failed:', url, error),
  )
  return texture
}

async function play(
  canvas: HTMLCanvasElement,
  texture: CanvasTexture,
  show: () => void,
  material: JsonRecord,
  url: string,
  signal: AbortSignal,
) {
  const reply = await fetch(url, { signal })
  if (!reply.ok) throw new Error(`HTTP ${reply.status}`)
  const decoder = new ImageDecoder({ data: await reply.arrayBuffer(), type: 'image/gif' })
  // Closing also rejects a decode that is still pending, so play doesn't hang on it.
  signal.addEventListener('abort', () => decoder.close())
  await decoder.tracks.ready
  await decoder.completed // only then is the number of frames final
  const { frameCount = 0 } = decoder.tracks.selectedTrack ?? {}
  if (frameCount === 0) throw new Error('GIF has no frames')
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Canvas 2D context unavailable')

  for (let frame = 0; !signal.aborted; frame = (frame + 1) % frameCount) {
    const { image } = await decoder.decode({ frameIndex: frame })
    // The clock starts after decoding, so a slow decode doesn't shorten the time the frame is
    // shown.
    const shownAt = performance.now()
    if (canvas.width !== image.displayWidth || canvas.height !== image.displayHeight) {
      Object.assign(canvas, { width: image.displayWidth, height: image.displayHeight })
      // Only the event is sent, because texture.dispose would stop the playback. The renderer
      // frees its copy on hearing it and allocates the new size at the next upload.
      texture.dispatchEvent({ type: 'dispose' }) // graphics memory can't change its size
    }
    // Frames can have transparent parts, through which the previous one would show.
    context.clearRect(0, 0, canvas.width, canvas.height)
    context.drawImage(image, 0, 0)
    show()
    // ImageDecoder gives durations in microseconds.
    const duration = frameDuration((image.duration ?? 0) / 1000, material)
    // A decoded frame holds its memory until it is closed.
    image.close()
    // The first frame is drawn by now and stays as a still picture.
    if (material.gifAutoplay === false || frameCount < 2) return
    while (!signal.aborted && performance.now() - shownAt < duration) await new Promise(requestAnimationFrame)
  }
}

/** In milliseconds. */
function frameDuration(delay: number, { gifPlaybackRate, gifMaxFps }: JsonRecord) {
  const rate = finite(gifPlaybackRate) ?? 1
  const fastest = finite(gifMaxFps) ?? 0
  const duration = (delay > 0 ? delay : DEFAULT_FRAME_MS) / (rate > 0 ? rate : 1)
  // The longest of the three wins, so gifMaxFps can only slow the playback down. A delay of 40 at
  // a rate of 2 gives 20, and a gifMaxFps of 25 raises it to 40. A delay of 0 counts as 100.
  return Math.max(1, duration, fastest > 0 ? 1000 / fastest : 0)
}
