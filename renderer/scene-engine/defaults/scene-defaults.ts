/*
 * Fills the gaps of a scene by changing the object it is given, and returns that same object. The
 * payload is measured once, and this one extent serves both the lights and the camera. Lights are
 * settled on every call; camera and background are touched only where their option is exactly
 * `true`.
 */
import { isFilledRecord } from '#renderer/scene-engine/basics/values'
import type { NormalizeOptions } from '#renderer/scene-engine/document/normalize-options'
import type { NormalizedScene } from '#renderer/scene-engine/document/scene-document'
import { buildAutoCameraConfig } from './auto-camera.ts'
import { resolveSceneLights } from './default-lights.ts'
import { computePayloadExtent } from './scene-extent.ts'

/** Completes a scene with the lights, camera and background that it lacks, in place. */
export function applyDefaultLightsAndCamera(scene: NormalizedScene, options: NormalizeOptions = {}) {
  const extent = computePayloadExtent(scene.sourcePayload, options)
  const { lights, injected, reason } = resolveSceneLights(scene, extent, options)
  scene.lightsConfig = lights
  scene.hasExplicitLights = lights.length > 0
  scene.defaultLightsInjected = injected
  scene.defaultLightsInjectReason = reason
  if (options.autoFillCamera === true && !isFilledRecord(scene.sceneConfig.camera)) {
    const { camera, controls } = buildAutoCameraConfig(scene.sourcePayload, extent, options)
    // The computed fields are spread last, so they win over fields of the same name, and the
    // others stay.
    scene.cameraConfig = { ...scene.cameraConfig, ...camera }
    scene.controlsConfig = { ...scene.controlsConfig, ...controls }
    scene.defaultCameraInjected = true
  }
  if (options.autoFillSceneBackground === true && !hasBackdrop(scene))
    scene.sceneHints = { ...scene.sceneHints, background: '#1a1d24', __defaultBackgroundInjected: true }
  return scene
}

/**
 * The key alone decides: `background: null` still counts as a backdrop, and so does an environment
 * without a background.
 */
const hasBackdrop = ({ sceneHints }: NormalizedScene) =>
  'background' in sceneHints || 'environment' in sceneHints
