import { createStepTable } from '#renderer/scene-engine/basics/step-table'
import { finite } from '#renderer/scene-engine/basics/values'
import type { Camera, Scene } from 'three'

export type FrameStep = (scene: Scene, deltaSeconds: number) => void
type DeltaOptions = { maxDeltaSeconds?: unknown }

/** After a pause, a scene goes on where it was instead of leaping. */
const DEFAULT_MAX_DELTA_SECONDS = 0.1

export const motionSteps = createStepTable<FrameStep>()([
  'recordAnimations',
  'pointsMotion',
  'particleGpuCompute',
  'planeScrollMotion',
  'shaderMotion',
  'tweens',
])

export const clipSteps = createStepTable<FrameStep>()(['stateMachines', 'mixers'])

/** After the controls have moved the camera. */
export const followSteps = createStepTable<(scene: Scene, camera: Camera) => void>()(['viewModels'])

const lastReadings = new WeakMap<Scene, number>()

/** The step given, or else the time since the scene's clock was last read; capped. */
export function resolveFrameDelta(
  scene: Scene,
  deltaSeconds?: number,
  { maxDeltaSeconds }: DeltaOptions = {},
) {
  return Math.min(
    finite(deltaSeconds) ?? readClock(scene),
    finite(maxDeltaSeconds) ?? DEFAULT_MAX_DELTA_SECONDS,
  )
}

export function updateSceneMotion(scene: Scene, deltaSeconds?: number, options?: DeltaOptions) {
  const delta = resolveFrameDelta(scene, deltaSeconds, options)
  for (const step of motionSteps) step(scene, delta)
}

function readClock(scene: Scene) {
  const now = performance.now()
  const elapsed = now - (lastReadings.get(scene) ?? now)
  lastReadings.set(scene, now)
  return elapsed / 1000
}
