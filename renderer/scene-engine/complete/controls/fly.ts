/*
 * Creates the library's fly controls with defaults for what the section leaves out, and applies a
 * later section to controls that already exist.
 */
import type { JsonRecord } from '#contracts/json'
import { finite } from '#renderer/scene-engine/basics/values'
import type { SceneCamera } from '#renderer/scene-engine/runtime/cameras'
import type { SceneControls } from '#renderer/scene-engine/runtime/controls'
import { FlyControls } from 'three/addons/controls/FlyControls.js'
import { takeNumbers, takeSwitches } from './settings.ts'

export const createFlyControls = (camera: SceneCamera, element: HTMLElement, section: JsonRecord) =>
  Object.assign(new FlyControls(camera, element), {
    halvixControlsKind: 'fly',
    movementSpeed: finite(section.movementSpeed) ?? finite(section.moveSpeed) ?? 10,
    rollSpeed: finite(section.rollSpeed) ?? 0.5,
    dragToLook: section.dragToLook !== false,
  })

export function applyFlyConfig(controls: SceneControls, section: JsonRecord) {
  // The section may say moveSpeed, but the library's property is movementSpeed, so the value is
  // moved to that name. The spread below makes a new object, which leaves the caller's section as
  // it was.
  const movementSpeed = finite(section.moveSpeed) ?? section.movementSpeed
  takeNumbers(controls, { ...section, movementSpeed }, 'movementSpeed', 'rollSpeed')
  takeSwitches(controls, section, 'dragToLook')
}
