/*
 * Runs a scene's frames: hooks, motion, controls, then the drawing if the throttle lets it
 * through. At most one frame is pending at a time, and frameId holds it. In continuous mode each
 * frame books the next one; on demand, only invalidate does, called from outside, by a change of
 * the controls or by the loop itself. Nothing runs or draws before start or after stop, not even a
 * direct renderOnce.
 */
import {
  cancelFrame,
  pixelRatio,
  requestFrame,
  windowSize,
  type CancelFrame,
  type RequestFrame,
} from '#renderer/scene-engine/basics/platform'
import { finite } from '#renderer/scene-engine/basics/values'
import type { Scene, WebGLRenderer } from 'three'
import { fitCameraToViewport, type SceneCamera } from './cameras.ts'
import type { SceneControls } from './controls.ts'
import { clipSteps, followSteps, resolveFrameDelta, updateSceneMotion } from './frame-steps.ts'

/** Read at every frame, so a key may be changed while the loop runs. */
export type RenderLoopOptions = {
  fps?: number
  /** Throttles the drawing to `fps`; all else still runs at every frame. */
  lowFps?: boolean
  scheduleMode?: 'continuous' | 'demand'
  /**
   * With 'rendererOnly' the composer is passed over, even when one is set.
   */
  renderMode?: 'auto' | 'rendererOnly'
  updateAnimations?: boolean
  maxDeltaSeconds?: number
  autoResize?: boolean
  firstAutoResize?: boolean
  ratioRate?: number
}

export type Composer = { render(): void; setSize(width: number, height: number): void }
export type FrameHooks = Partial<
  Record<'beforeFrame' | 'beforeRender' | 'afterRender', (now: number) => void>
>
export type RenderLoop = ReturnType<typeof createRenderLoop>

type RenderLoopParts = FrameHooks & {
  scene: Scene
  camera: SceneCamera
  renderer: WebGLRenderer
  controls?: SceneControls | null
  composer?: Composer | null
  config?: RenderLoopOptions
  requestFrame?: RequestFrame
  cancelFrame?: CancelFrame
}

/**
 * A gap of three seconds between frames moves the controls by only a quarter of a second. stop
 * doesn't reset previousFrame, so this also limits the first step after a restart.
 */
const MAX_CONTROLS_SECONDS = 0.25

/** Made stopped. */
export function createRenderLoop(parts: RenderLoopParts) {
  const { scene, camera, renderer, controls, config = {} } = parts
  const { requestFrame: request = requestFrame, cancelFrame: cancel = cancelFrame } = parts
  let { composer } = parts
  let running = false
  let frameId: number | null = null
  let throttleReference = 0
  let previousFrame: number | undefined
  const onDemand = () => config.scheduleMode === 'demand'

  function schedule() {
    if (!running || frameId !== null) return false
    frameId = request(now => {
      // Cleared before anything else, because schedule refuses while an id is held.
      frameId = null
      // first, so that a step that throws costs one frame and not the loop
      if (!onDemand()) schedule()
      renderOnce(now)
    })
    return true
  }

  /** True when it asked for a frame. */
  const invalidate = () => onDemand() && schedule()

  /** True when it drew. */
  function renderOnce(now = performance.now()) {
    if (!running) return false
    parts.beforeFrame?.(now)
    // a hook may have disposed the scene
    if (!running) return false
    // Comes before the throttle is asked, so motion and controls keep their pace on frames that
    // aren't drawn.
    advance(now)
    if (!isDue(now)) {
      invalidate() // or the picture that was asked for would never come
      return false
    }
    parts.beforeRender?.(now)
    if (composer && config.renderMode !== 'rendererOnly') composer.render()
    else renderer.render(scene, camera)
    // With autoResize off, the canvas is still fitted once, after the first drawn frame, unless
    // firstAutoResize is false as well.
    if (config.firstAutoResize !== false || config.autoResize !== false) {
      // resizing blanks the canvas
      if (autoResizeRenderer(renderer, camera, composer)) invalidate()
      config.firstAutoResize = false
    }
    parts.afterRender?.(now)
    return true
  }

  function advance(now: number) {
    if (config.updateAnimations !== false) {
      const delta = resolveFrameDelta(scene, undefined, config)
      // The delta is handed on because reading the scene's clock resets it: a second reading in
      // the same frame would give almost nothing.
      updateSceneMotion(scene, delta, config)
      for (const step of clipSteps) step(scene, delta)
    }
    // The first frame has no predecessor and counts as zero seconds.
    const elapsed = Math.min((now - (previousFrame ?? now)) / 1000, MAX_CONTROLS_SECONDS)
    previousFrame = now
    if (controls?.halvixControlsKind === 'fly') controls.update(elapsed)
    else controls?.update()
    for (const step of followSteps) step(scene, camera)
  }

  function isDue(now: number) {
    if (!config.lowFps) return true
    // A missing or zero fps counts as 60.
    const interval = 1000 / (config.fps || 60)
    const elapsed = now - throttleReference
    if (elapsed <= interval) return false
    // Carries the remainder over, to hold the average rate. At 50 fps the interval is 20 ms: with
    // frames 16 ms apart, the one at 32 draws and sets the reference to 20, so the one at 48 is 28
    // later and draws too. With the reference at 32 it would be skipped, and only every second
    // frame would be drawn.
    throttleReference = now - (elapsed % interval)
    return true
  }

  return {
    invalidate,
    renderOnce,
    isRunning: () => running,
    getAnimationFrameId: () => frameId,
    start() {
      if (running) return
      running = true
      // Counted from the start, so a throttled loop waits one interval before its first picture.
      throttleReference = performance.now()
      if (onDemand()) controls?.addEventListener?.('change', invalidate)
      schedule()
    },
    stop() {
      running = false
      // Done whatever the mode, which may have changed since start.
      controls?.removeEventListener?.('change', invalidate)
      if (frameId !== null) cancel(frameId)
      frameId = null
    },
    setComposer(next: Composer | null) {
      composer = next
      invalidate()
    },
    /** To the window's size unless another is given. */
    resize(size: { width?: number; height?: number; updateStyle?: boolean } = {}) {
      // Each side is settled by itself: { width: 300.4 } gives 300 by the window's height. The
      // minimum of 1 keeps the aspect ratio finite.
      const side = (name: 'width' | 'height') =>
        Math.max(1, Math.round(finite(size[name]) ?? windowSize()[name]))
      const viewport = { width: side('width'), height: side('height') }
      renderer.setPixelRatio(pixelRatio(config.ratioRate))
      renderer.setSize(viewport.width, viewport.height, size.updateStyle !== false)
      composer?.setSize(viewport.width, viewport.height)
      fitCameraToViewport(camera, viewport)
      invalidate()
    },
  }
}

/** Makes the drawing buffer as large as the canvas is shown. True when it wasn't. */
function autoResizeRenderer(renderer: WebGLRenderer, camera: SceneCamera, composer?: Composer | null) {
  const canvas = renderer.domElement
  const width = Math.round(canvas.clientWidth)
  const height = Math.round(canvas.clientHeight)
  // A canvas that is hidden or not laid out measures 0, and keeps the buffer it has.
  if (width < 1 || height < 1) return false
  // Rounds down as three's setSize does: 333 at a ratio of 1.5 gives 499. Rounded otherwise, the
  // sizes might never match and the canvas would be resized after every drawing.
  const inPixels = (length: number) => Math.max(1, Math.floor(length * renderer.getPixelRatio()))
  if (canvas.width === inPixels(width) && canvas.height === inPixels(height)) return false
  // The false leaves the CSS size alone, since that is the size being followed.
  renderer.setSize(width, height, false)
  composer?.setSize(width, height)
  fitCameraToViewport(camera, { width, height })
  return true
}
