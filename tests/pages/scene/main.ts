import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js'
import { EffectComposer } from 'three/addons/postprocessing/EffectComposer.js'
import * as engine from '#renderer/scene-engine/complete/index'
import type { CanvasRuntime, LoadOptions, SceneDocument } from '#renderer/scene-engine/complete/index'

declare global {
  interface Window {
    sample: typeof sample
  }
}

/** What tests work with. */
const sample = {
  engine,
  EffectComposer,
  GLTFLoader,
  runtime: undefined as unknown as CanvasRuntime,
  /** Shows a document on the page's canvas, in place of the one before. */
  async show(document: SceneDocument, options: LoadOptions = {}) {
    sample.runtime?.dispose()
    sample.runtime?.renderer.forceContextLoss()
    const canvas = window.document.createElement('canvas')
    window.document.querySelector('canvas')!.replaceWith(canvas)
    sample.runtime = await engine.createJsonScene(document, { ...options, canvas })
    sample.runtime.start()
  },
  /** Draws, and reads RGBA rows from the bottom up. The buffer holds a picture only until the task ends. */
  pixels({ renderer, scene, camera }: CanvasRuntime) {
    renderer.render(scene, camera)
    const gl = renderer.getContext()
    const bytes = new Uint8Array(gl.drawingBufferWidth * gl.drawingBufferHeight * 4)
    gl.readPixels(0, 0, gl.drawingBufferWidth, gl.drawingBufferHeight, gl.RGBA, gl.UNSIGNED_BYTE, bytes)
    return bytes
  },
  /** Equal for equal pictures. */
  fingerprint: (runtime: CanvasRuntime) =>
    sample.pixels(runtime).reduce((hash, byte) => (hash * 31 + byte) | 0, 0),
  /** The colour at a place of the picture, given in fractions from its lower left. */
  colorAt(runtime: CanvasRuntime, x = 0.5, y = 0.5) {
    const { width, height } = runtime.renderer.domElement
    const start = (Math.floor(y * height) * width + Math.floor(x * width)) * 4
    return [...sample.pixels(runtime).subarray(start, start + 3)]
  },
}
window.sample = sample

// ?scene=/name.hvson shows that document, written as carelessly as a model may
const address = new URLSearchParams(location.search).get('scene')
if (address) {
  const status = document.getElementById('progressBar')!
  try {
    await sample.show(engine.parseSceneJsonText(await (await fetch(address)).text()) as SceneDocument)
    status.textContent ||= 'Load complete!'
  } catch (error) {
    status.textContent = (error as Error).message
  }
}
