/*
 * Chooses between the document's lights, none at all and a default set scaled to the content, and
 * reports why. The checks run in order, so the first that applies decides.
 */
import type { JsonRecord } from '#contracts/json'
import type { NormalizeOptions } from '#renderer/scene-engine/document/normalize-options'
import type { NormalizedScene } from '#renderer/scene-engine/document/scene-document'
import type { SceneExtent } from './scene-extent.ts'

/**
 * The reason is absent when the document's own lights are used.
 */
type SceneLights = { lights: JsonRecord[]; injected: boolean; reason?: string }

/** A document that says nothing of lights gets some; one with an empty list means it. */
export function resolveSceneLights(
  { lightsMeta }: NormalizedScene,
  extent: SceneExtent | null,
  options: NormalizeOptions = {},
): SceneLights {
  // Lights that were given win whatever the options say.
  if (lightsMeta.hasExplicitNonEmpty) return { lights: lightsMeta.explicitLights, injected: false }
  if (lightsMeta.explicitEmpty && options.fillLightsWhenExplicitEmpty !== true)
    return { lights: [], injected: false, reason: 'explicit_empty_lights' }
  // Comes after the check for an empty list, so autoFillLights false also prevents filling where
  // fillLightsWhenExplicitEmpty allowed it.
  if (options.autoFillLights === false)
    return { lights: [], injected: false, reason: 'autoFillLights_disabled' }
  const reason = lightsMeta.explicitEmpty ? 'explicit_empty_with_override' : 'missing_lights_key'
  return { lights: buildDefaultLightSet(extent), injected: true, reason }
}

/** The library counts light in other units than those in which the set was composed. */
const BRIGHTNESS = Math.PI

function buildDefaultLightSet(extent: SceneExtent | null): JsonRecord[] {
  // A maxDim of 280 gives a scale of 2, which puts the directional light at -128, 21.2 and 70. The
  // floor of 0.54 keeps the lights from crowding into small content.
  const scale = extent ? Math.max(extent.maxDim / 140, 0.54) : 1
  // Feeds the far planes of the shadow cameras. A maxDim of 280 gives 11200, and anything up to 13
  // gets 520, so shadows also reach well past small content.
  const range = extent ? Math.max(extent.maxDim * 40, 520) : 500
  return [
    {
      type: 'directional',
      color: '#ffffff',
      intensity: 0.41 * BRIGHTNESS,
      position: { x: -64 * scale, y: 10.6 * scale, z: 35 * scale },
      shadow: true,
      shadowCameraNear: extent ? Math.max(0.08, extent.maxDim / 18000) : 0.09,
      shadowCameraFar: range * 2.35,
    },
    {
      type: 'ambient',
      color: '#cccccc',
      intensity: 0.58 * BRIGHTNESS,
      position: { x: 0, y: 0, z: 0 },
      shadow: false,
    },
    {
      type: 'point',
      color: '#cccccc',
      intensity: 0.54 * BRIGHTNESS,
      decay: 0, // it reaches everything alike
      position: { x: 0, y: 35 * scale, z: 0 },
      shadow: true,
      shadowCameraNear: 0.095,
      shadowCameraFar: range * 2.05,
    },
  ]
}
