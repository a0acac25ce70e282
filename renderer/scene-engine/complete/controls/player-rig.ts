/*
 * Makes the camera a child of a named scene object and hands that object to the controls as the
 * thing to move. Without a name, a camera or a matching object it changes nothing and returns
 * null.
 */
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { finite, trimmed } from '#renderer/scene-engine/basics/values'
import type { SceneControls } from '#renderer/scene-engine/runtime/controls'
import { getObjectByRefName } from '#renderer/scene-engine/scope/live-objects'
import type { Camera, Scene } from 'three'
import { DEFAULT_EYE_HEIGHT } from './first-person.ts'

/** Puts the camera on the object that `attachTo` names, which walking then moves. */
export function attachPlayerRig(
  scene: Scene,
  camera: Camera | null | undefined,
  controls: SceneControls | null | undefined,
  section: JsonRecord,
) {
  const refName = trimmed(section.attachTo)
  if (!refName || !camera) return null
  const rig = getObjectByRefName(refName, scene)
  if (!rig) {
    sceneLogger.warn(`[playerRigAttach] refName="${refName}" not found; camera stays at scene root`)
    return null
  }
  rig.add(camera)
  // Position and rotation now count from the rig, so the old values would misplace the view.
  camera.position.set(0, finite(section.eyeHeight) ?? DEFAULT_EYE_HEIGHT, 0)
  camera.rotation.set(0, 0, 0)
  // Controls that have no movement root simply lack this method.
  controls?.setMovementRoot?.(rig)
  return rig
}
