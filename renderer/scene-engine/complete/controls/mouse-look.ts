/*
 * Turns the camera by mouse while the pointer is locked, in one of two ways chosen at creation.
 * Without smoothing the library's pointer lock controls do the turning and update does nothing.
 * With smoothing their speed is zero: mouse events move only a wanted angle, and each update
 * brings the camera part of the way there. The caller must therefore call update with the elapsed
 * seconds on every step.
 */
import type { JsonRecord } from '#contracts/json'
import { clamp, finite } from '#renderer/scene-engine/basics/values'
import { Euler, Quaternion, type Camera } from 'three'
import { PointerLockControls } from 'three/addons/controls/PointerLockControls.js'

export const DEFAULT_LOOK_SENSITIVITY = 0.001

/** The library turns by 0.002 radians for each pixel at speed 1. */
const SPEED_PER_SENSITIVITY = 500

function resolvePolarLimits(section: JsonRecord) {
  const pitchLimit = finite(section.lookPitchLimit) ?? 1.396
  const [min, max] = [finite(section.minPolarAngle), finite(section.maxPolarAngle)]
  // Polar angles count from straight up, so the horizon is at half pi. The default limit of 1.396
  // gives about 0.175 to 2.967. A single explicit bound switches to the library's full range for
  // the other one.
  if (min === undefined && max === undefined)
    return { minPolarAngle: Math.PI / 2 - pitchLimit, maxPolarAngle: Math.PI / 2 + pitchLimit, pitchLimit }
  return { minPolarAngle: min ?? 0, maxPolarAngle: max ?? Math.PI, pitchLimit }
}

/** Turns the camera with the locked pointer: at once, or easing after it where `lookSmoothing` is on. */
export function createMouseLook(
  camera: Camera,
  element: HTMLElement,
  section: JsonRecord,
  signal: AbortSignal,
) {
  const pointerLock = new PointerLockControls(camera, element)
  const smoothed = (finite(section.lookSmoothing) ?? 0) > 0
  const smoothTime = finite(section.lookSmoothTime) ?? 0.06
  const maxDelta = finite(section.maxLookDelta) ?? 120
  const view = new Euler(0, 0, 0, 'YXZ')
  const wanted = view.clone()
  const shown = new Quaternion()
  let sensitivity = DEFAULT_LOOK_SENSITIVITY
  let pitchLimit = 0

  function configure(overrides: JsonRecord = {}) {
    // Overrides lie over the section given at creation, not over earlier overrides, so a key left
    // out goes back to its first value.
    const settings = { ...section, ...overrides }
    const limits = resolvePolarLimits(settings)
    sensitivity = finite(settings.lookSensitivity) ?? DEFAULT_LOOK_SENSITIVITY
    pitchLimit = limits.pitchLimit
    pointerLock.minPolarAngle = limits.minPolarAngle
    pointerLock.maxPolarAngle = limits.maxPolarAngle
    // For example 0.001 * 500 = 0.5, and the library's 0.002 radians at that speed give 0.001 for
    // each pixel again. When smoothing, zero keeps the library from turning the camera a second
    // time.
    pointerLock.pointerSpeed = smoothed ? 0 : sensitivity * SPEED_PER_SENSITIVITY
  }

  function readCamera() {
    // Sets shown, view and wanted to the camera's present turn, so no easing is left over.
    wanted.copy(view.setFromQuaternion(shown.copy(camera.quaternion)))
  }

  /** Something else may have turned it: a new camera section, a rig. */
  function followCamera() {
    if (shown.angleTo(camera.quaternion) > 1e-6) readCamera()
  }

  function aim({ movementX, movementY }: MouseEvent) {
    if (!pointerLock.enabled || !pointerLock.isLocked) return
    // One event counts for at most maxDelta pixels, which keeps a sudden jump of the pointer from
    // spinning the view. A limit of zero or less turns this off.
    const turn = (pixels: number) =>
      (maxDelta > 0 ? clamp(pixels, -maxDelta, maxDelta) : pixels) * sensitivity
    wanted.y -= turn(movementX)
    wanted.x = clamp(wanted.x - turn(movementY), -pitchLimit, pitchLimit)
  }

  function update(deltaSeconds: number) {
    if (!smoothed) return
    followCamera()
    // The share depends on elapsed time, so easing feels alike at any frame rate: 0.016 s with a
    // smooth time of 0.06 covers about 23 percent of the rest. A smooth time of 0 gives a share of
    // 1, and a delta of 0 is caught first because 0 / 0 would be NaN.
    const share = deltaSeconds > 0 ? 1 - Math.exp(-deltaSeconds / Math.max(0, smoothTime)) : 0
    const pitch = clamp(view.x + (wanted.x - view.x) * share, -pitchLimit, pitchLimit)
    // What is written is also kept in shown, by which followCamera can tell on the next update
    // whether something else turned the camera.
    camera.quaternion.copy(shown.setFromEuler(view.set(pitch, view.y + (wanted.y - view.y) * share, 0)))
  }

  configure()
  readCamera()
  if (smoothed) {
    element.ownerDocument.addEventListener('mousemove', aim, { signal })
    pointerLock.addEventListener('lock', readCamera)
  }
  return { pointerLock, configure, update }
}
