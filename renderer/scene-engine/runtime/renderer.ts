/*
 * Creates the WebGL renderer of a canvas and applies the settings that can change later.
 * createRenderer passes on what is fixed with the context, then calls applyRendererConfig, which
 * can be called again on a live renderer.
 */
import type { JsonRecord } from '#contracts/json'
import { pixelRatio } from '#renderer/scene-engine/basics/platform'
import { isFiniteNumber, withoutUndefined } from '#renderer/scene-engine/basics/values'
import { SRGBColorSpace, Vector2, WebGLRenderer, type WebGLRendererParameters } from 'three'
import type { Viewport } from './cameras.ts'

export function createRenderer(canvas: HTMLCanvasElement, section: JsonRecord, { width, height }: Viewport) {
  const {
    antialias = true,
    precision,
    preserveDrawingBuffer,
    stencil,
    alpha,
  } = section as WebGLRendererParameters
  // The browser fixes these attributes when it creates the context, so applyRendererConfig can't
  // change them afterwards.
  const renderer = new WebGLRenderer(
    withoutUndefined({ canvas, antialias, precision, preserveDrawingBuffer, stencil, alpha }),
  )
  renderer.outputColorSpace = SRGBColorSpace
  applyRendererConfig(renderer, section, { canvasWidth: width, canvasHeight: height })
  return renderer
}

/** The canvas's style is the page's business, and is never touched. */
export function applyRendererConfig(renderer: WebGLRenderer, section: JsonRecord, sceneConfig: JsonRecord) {
  if ('shadowMapEnabled' in section) renderer.shadowMap.enabled = Boolean(section.shadowMapEnabled)
  if (isFiniteNumber(section.clearAlpha)) renderer.setClearAlpha(section.clearAlpha)
  const { canvasWidth, canvasHeight } = sceneConfig
  const current = renderer.getSize(new Vector2())
  // Both sides must be finite and above zero. If either isn't, the current size stays, so {
  // canvasWidth: 800 } alone changes nothing.
  const size =
    isFiniteNumber(canvasWidth) && isFiniteNumber(canvasHeight) && canvasWidth > 0 && canvasHeight > 0
      ? new Vector2(canvasWidth, canvasHeight)
      : current
  // Compared apart from the size, because the buffer is their product: 800 by 600 at a ratio of 2
  // takes 1600 by 1200 pixels.
  const ratio = pixelRatio(section.ratioRate)
  // setting a canvas's size allocates its buffers anew, even when it is the same
  if (!size.equals(current) || ratio !== renderer.getPixelRatio())
    renderer.setDrawingBufferSize(size.x, size.y, ratio)
}
