/*
 * Creates the library's orbit controls and applies sections to them, at creation and later,
 * through one shared configure.
 */
import type { JsonRecord } from '#contracts/json'
import { readPosition } from '#renderer/scene-engine/basics/vectors'
import type { SceneCamera } from '#renderer/scene-engine/runtime/cameras'
import type { SceneControls } from '#renderer/scene-engine/runtime/controls'
import { OrbitControls } from 'three/addons/controls/OrbitControls.js'
import { takeNumbers, takeSwitches } from './settings.ts'

export function createOrbitControls(camera: SceneCamera, element: HTMLElement, section: JsonRecord) {
  const defaults = { halvixControlsKind: 'orbit', enableDamping: true, dampingFactor: 0.08 }
  const controls = Object.assign(new OrbitControls(camera, element), defaults)
  // Read at creation only; applying a later section doesn't add or remove the key listener.
  if (section.listenToKeyEvents === true) controls.listenToKeyEvents(window)
  // Comes after the defaults, so that the section's damping settings win over them.
  configure(controls, section)
  return controls
}

export function applyOrbitConfig(controls: SceneControls, section: JsonRecord) {
  configure(controls, section)
  // Moves the camera to fit the new target and limits now, without waiting for the next frame.
  controls.update()
}

function configure(controls: SceneControls, section: JsonRecord) {
  takeSwitches(controls, section, 'enableDamping', 'enableZoom', 'autoRotate', 'enablePan')
  takeNumbers(controls, section, 'dampingFactor', 'minDistance', 'maxDistance', 'maxPolarAngle')
  controls.target?.copy(readPosition(section.target))
}
