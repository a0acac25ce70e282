/*
 * Assembles a scene, its camera, renderer, controls and render loop from one config, and takes
 * them down again. The order matters: the controls need the camera and may turn it, so its
 * orientation is applied once more after them, and the loop comes last because it drives all the
 * others. The headless variant gives the same shape without a canvas, with methods that do
 * nothing. The frame rate is settled by a separate function, from the scene's section and the
 * user's policy.
 */
import type { JsonRecord } from '#contracts/json'
import { windowSize } from '#renderer/scene-engine/basics/platform'
import { finite, recordOf, recordsOf, trimmed } from '#renderer/scene-engine/basics/values'
import { createRuntimeLight, withTarget } from '#renderer/scene-engine/builders/lights'
import { bindRuntimeContext, unbindRuntimeContext } from '#renderer/scene-engine/scope/context-binding'
import type { RuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import { Scene, type WebGLRenderer } from 'three'
import { backdropTypeOf, backgroundColorOf, disposeBackdrop } from './backdrop.ts'
import { applyCameraOrientation, createCameraFromConfig, type SceneCamera } from './cameras.ts'
import { createControls, type SceneControls } from './controls.ts'
import { createRenderLoop, type Composer, type FrameHooks, type RenderLoop } from './render-loop.ts'
import { createRenderer } from './renderer.ts'

export type SceneRuntimeConfig = Partial<
  Record<'scene' | 'camera' | 'renderer' | 'controls' | 'renderLoop', JsonRecord>
> & {
  canvasWidth?: number
  canvasHeight?: number
  lights?: JsonRecord[]
}

/** The frame in which a scene is shown. Without a canvas it has only a scene and a camera. */
export type SceneRuntime = Pick<
  RenderLoop,
  'setComposer' | 'start' | 'stop' | 'resize' | 'invalidate' | 'renderOnce'
> & {
  scene: Scene
  camera: SceneCamera
  renderer: WebGLRenderer | null
  controls: SceneControls | null
  renderLoop: RenderLoop | null
  composer?: Composer | null
  runtimeContext: RuntimeContext | null
  dispose(): void
}

/** What the user wants of every scene's frame rate. */
export type RenderLoopPolicy = { fps?: number; lowFps?: boolean; overrideSceneRenderLoop?: boolean }

type RuntimeOptions = FrameHooks & {
  canvas: HTMLCanvasElement
  config?: SceneRuntimeConfig
  runtimeContext?: RuntimeContext
  disposeRuntimeContext?: boolean
  composer?: Composer | null
}

/** Owns its renderer, controls and loop, but not the scene's objects. Made stopped. */
export function createSceneRuntime({ canvas, config = {}, runtimeContext, ...options }: RuntimeOptions) {
  const size = sizeOf(config)
  const scene = new Scene()
  const { background } = config.scene ?? {}
  // A colour whose value is empty or missing leaves scene.background at null, as three made it.
  if (
    trimmed(background) ||
    (backdropTypeOf(background) === 'color' && (recordOf(background).value ?? '') !== '')
  )
    scene.background = backgroundColorOf(background)
  const camera = createCameraFromConfig(config.camera, size.width, size.height)
  const renderer = createRenderer(canvas, config.renderer ?? {}, size)
  const controls = createControls(camera, canvas, config.controls ?? {}, { scene })
  // orbit controls turn the camera as they are made
  applyCameraOrientation(camera, config.camera ?? {})
  // Bound before the lights go in, so a listener for 'added' that looks up the context through its
  // parent already finds it.
  if (runtimeContext) bindRuntimeContext(scene, runtimeContext)
  for (const light of recordsOf(config.lights).map(createRuntimeLight))
    if (light) scene.add(...withTarget(light))
  // The renderLoop section wins over the same keys in the renderer section. This is a copy, so
  // what the loop writes into it, such as firstAutoResize, doesn't reach the caller's config.
  const loopConfig = { ...config.renderer, ...config.renderLoop }
  // The options are spread first, so they can't displace the parts made here.
  const renderLoop = createRenderLoop({ ...options, scene, camera, renderer, controls, config: loopConfig })
  const { setComposer, start, stop, resize, invalidate, renderOnce } = renderLoop
  // a context that was lost comes back empty, and its shadows may be drawn only when somebody asks for them
  function redraw() {
    renderer.shadowMap.needsUpdate = true
    // Matters on demand, where no frame would come by itself. A continuous loop ignores it.
    invalidate()
  }
  canvas.addEventListener('webglcontextrestored', redraw)
  return {
    ...{ scene, camera, renderer, controls, renderLoop, runtimeContext: runtimeContext ?? null },
    ...{ setComposer, start, stop, resize, invalidate, renderOnce },
    // The loop stops before the controls and the renderer are disposed, so no pending frame can
    // use them afterwards. The objects in the scene must be freed by whoever added them.
    dispose() {
      canvas.removeEventListener('webglcontextrestored', redraw)
      disposeBackdrop(scene)
      stop()
      controls?.dispose?.()
      renderer.dispose()
      if (runtimeContext) unbindRuntimeContext(scene)
      // Only on request, because a context passed in may outlive this runtime.
      if (options.disposeRuntimeContext) runtimeContext?.dispose()
    },
  } satisfies SceneRuntime
}

export function createHeadlessRuntime(config: SceneRuntimeConfig): SceneRuntime {
  const { width, height } = sizeOf(config)
  // False is also what invalidate and renderOnce answer in a real loop when they did nothing.
  const idle = () => false
  return {
    scene: new Scene(),
    camera: createCameraFromConfig(config.camera, width, height),
    ...{ renderer: null, controls: null, renderLoop: null, runtimeContext: null },
    ...{
      setComposer: idle,
      start: idle,
      stop: idle,
      resize: idle,
      invalidate: idle,
      renderOnce: idle,
      dispose: idle,
    },
  }
}

/** The scene's own frame rate wins, unless the policy overrides it. */
export function resolveRenderLoopOptions(section: JsonRecord = {}, policy: RenderLoopPolicy = {}) {
  // An override drops the scene's whole section, lowFps included, even where the policy names no
  // value of its own.
  const own = policy.overrideSceneRenderLoop === true ? {} : section
  // Zero, negative and unreadable rates count as not given, so the next source is asked.
  const rate = (fps: unknown) => (Number(fps) > 0 ? finite(fps) : undefined)
  // The two keys are settled separately. A scene with only fps 24, under a policy of fps 30 and
  // lowFps true, gets 24 and true.
  return {
    fps: rate(own.fps) ?? rate(policy.fps) ?? 60,
    lowFps: ('lowFps' in own ? own.lowFps : policy.lowFps) === true,
  }
}

function sizeOf({ canvasWidth, canvasHeight }: SceneRuntimeConfig) {
  const { width, height } = windowSize()
  // A side that is 0, NaN or missing takes the window's. A negative one ends up as 1, which keeps
  // the camera's aspect ratio from dividing by zero.
  return { width: Math.max(1, canvasWidth || width), height: Math.max(1, canvasHeight || height) }
}
