/*
 * Deploys a normalized document into a scene by walking a table of named steps. beginDeploy first
 * resolves the target and prepares its runtime context, and the resulting SceneDeploy is handed to
 * each step in turn. The steps share state only through that object and what it refers to. One
 * entry point awaits each step, the other calls them without waiting, and `waiting` tells a step
 * which of the two it is in.
 */
import { windowSize } from '#renderer/scene-engine/basics/platform'
import { createStepTable } from '#renderer/scene-engine/basics/step-table'
import { createConfigLight, limitShadows } from '#renderer/scene-engine/builders/lights'
import type { NormalizedScene } from '#renderer/scene-engine/document/scene-document'
import { applySceneBackdropSync } from '#renderer/scene-engine/runtime/backdrop'
import { applyCameraConfig } from '#renderer/scene-engine/runtime/cameras'
import { applyControlsConfig } from '#renderer/scene-engine/runtime/controls'
import { applyRendererConfig } from '#renderer/scene-engine/runtime/renderer'
import type { SceneRuntime } from '#renderer/scene-engine/runtime/scene-runtime'
import { isScene } from '#renderer/scene-engine/scope/context-binding'
import { registerObject } from '#renderer/scene-engine/scope/live-objects'
import { getRuntimeContext, type RuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import { REVISION, type Scene } from 'three'
import { deployAllRecords, deployAllRecordsSync } from './deploy-records.ts'
import type { LoadOptions } from './load-options.ts'
import { clearEngineBuckets, emptyScene, isResourceAutoCleanup, removeNativeEmbeds } from './scene-reset.ts'

/**
 * Only the scene is required. The other parts may be missing or null, so a step has to check for
 * the camera or renderer before using it.
 */
export type DeployTarget = { scene: Scene } & {
  [Key in keyof Omit<SceneRuntime, 'scene'>]?: SceneRuntime[Key] | null
}

/** One deploy of a document into a scene, as its steps see it. */
export type SceneDeploy = {
  target: DeployTarget
  scene: Scene
  runtimeContext: RuntimeContext
  normalized: NormalizedScene
  options: LoadOptions
  reset: boolean
  /** False in the load that doesn't wait: a step then skips what would need it. */
  waiting: boolean
}

/**
 * These are the names under which steps can be added. Emptying the scene is listed ahead of the
 * steps that fill it, since otherwise it would take out what they had just added.
 */
export const deploySteps = createStepTable<(deploy: SceneDeploy) => unknown>()([
  'assets',
  'textureDefaults',
  'infoPanels',
  'nativeTypes',
  'cameraAudio',
  'reset',
  'nativeScene',
  'backdrop',
  'camera',
  'renderer',
  'controls',
  'lights',
  'helpers',
  'fonts',
  'records',
  'boxHelpers',
  'passes',
  'playerRig',
])

deploySteps.add({
  reset({ scene, normalized, options, reset, waiting }) {
    // A full reset follows the resource policy on whether to free or merely detach. The partial
    // one below takes out just the engine's own objects and the native embeds.
    if (reset) emptyScene(scene, isResourceAutoCleanup(normalized, options))
    else {
      clearEngineBuckets(scene)
      removeNativeEmbeds(scene)
    }
    // In a load that doesn't wait, the backdrop the scene already has stays until something
    // replaces it.
    if (waiting) scene.background = scene.environment = scene.fog = null
  },
  backdrop: ({ scene, normalized, options }) => applySceneBackdropSync(scene, normalized.sceneHints, options),
  camera({ target: { camera, renderer }, normalized }) {
    const canvas = renderer?.domElement
    // The fallbacks use `||` so that a size of 0 is passed over too. A canvas outside the page
    // with clientWidth 0 and width 300 gives 300; with both at 0, the document's canvas width
    // counts, then the window's.
    const viewport = {
      width: canvas?.clientWidth || canvas?.width || normalized.canvasWidth || windowSize().width,
      height: canvas?.clientHeight || canvas?.height || normalized.canvasHeight || windowSize().height,
    }
    if (camera) applyCameraConfig(camera, normalized.cameraConfig, viewport)
  },
  renderer({ target: { renderer }, normalized }) {
    if (renderer) applyRendererConfig(renderer, normalized.rendererConfig, normalized.sceneConfig)
  },
  controls: ({ target, normalized }) => applyControlsConfig(target.controls, normalized.controlsConfig),
  lights({ scene, normalized, runtimeContext, target: { renderer } }) {
    for (const entry of normalized.lightsConfig) {
      // The first item is the light, and the rest are objects that must be in the scene along with
      // it. An entry that yields no light is skipped as a whole.
      const [light, ...target] = createConfigLight(entry, runtimeContext)
      if (!light) continue
      scene.add(light, ...target)
      registerObject(light, null, { recursive: false }, runtimeContext)
    }
    // Comes after the loop, so that it sees all the lights added above.
    if (renderer) limitShadows(scene, renderer)
  },
  records: deploy => (deploy.waiting ? deployAllRecords(deploy) : deployAllRecordsSync(deploy)),
})

export async function deployJsonScene<Target extends DeployTarget>(
  target: Target | Scene,
  normalized: NormalizedScene,
  options: LoadOptions = {},
) {
  const deploy = beginDeploy(target, normalized, options, true)
  // The context is asked again before each step, as it may have been disposed during the last
  // wait. A step that is already running isn't interrupted, and the result is returned even when
  // the remaining steps were skipped.
  for (const step of deploySteps) if (!deploy.runtimeContext.disposed) await step(deploy)
  return { ...(deploy.target as Target), normalizedPayload: normalized.payload }
}

/**
 * Takes the same steps without awaiting them: a promise that a step returns is dropped here, so
 * steps have to look at `waiting` and finish at once when it is false.
 */
export function deployJsonSceneSync<Target extends DeployTarget>(
  target: Target | Scene,
  normalized: NormalizedScene,
  options: LoadOptions = {},
) {
  const deploy = beginDeploy(target, normalized, options, false)
  for (const step of deploySteps) if (!deploy.runtimeContext.disposed) step(deploy)
  return { ...(deploy.target as Target), normalizedPayload: normalized.payload }
}

export const revisionContextOf = ({ compatPayload, sceneConfig, worldInfo }: NormalizedScene) => ({
  libraryRevision: REVISION,
  sceneJsonRoot: compatPayload,
  sceneConfig,
  worldInfo,
})

function beginDeploy(
  given: DeployTarget | Scene,
  normalized: NormalizedScene,
  options: LoadOptions,
  waiting: boolean,
) {
  const target = resolveDeployTarget(given)
  const runtimeContext = getRuntimeContext(target)
  // The revision context and the view are set before the first step, because steps may build
  // objects that read them from the runtime context.
  runtimeContext.compat.set(revisionContextOf(normalized))
  const { camera, renderer, invalidate } = target
  runtimeContext.view = { camera, renderer, invalidate }
  // Only an explicit false keeps the scene's content; a missing option means a full reset.
  const reset = options.resetScene !== false
  return {
    target,
    scene: target.scene,
    runtimeContext,
    normalized,
    options,
    reset,
    waiting,
  } satisfies SceneDeploy
}

function resolveDeployTarget(target: DeployTarget | Scene): DeployTarget {
  const unset = { camera: null, renderer: null, controls: null, renderLoop: null }
  // A bare scene is wrapped as a target whose other parts are null, so the steps treat both forms
  // alike. A runtime object is passed on as it is, not copied.
  if (isScene(target))
    return { scene: target, ...unset, start: null, stop: null, resize: null, dispose: null }
  if (isScene(target?.scene)) return target
  throw new Error('deployJsonScene: the target must be a scene or a runtime object containing a scene')
}
