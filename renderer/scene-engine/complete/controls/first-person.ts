import type { JsonRecord } from '#contracts/json'
import { attempt } from '#renderer/scene-engine/basics/pending'
import { clamp, finite, recordOf, trimmed } from '#renderer/scene-engine/basics/values'
import type { ControlsBuilder, SceneControls } from '#renderer/scene-engine/runtime/controls'
import { isObject3D } from '#renderer/scene-engine/scope/context-binding'
import { Vector3, type Camera, type Object3D, type Scene } from 'three'
import { floorHeightUnder } from './floor.ts'
import { createMouseLook, DEFAULT_LOOK_SENSITIVITY } from './mouse-look.ts'
import { takeNumbers } from './settings.ts'

type WalkStep = { camera: Camera; movementRoot: Object3D; deltaSeconds: number; eyeHeight: number }

export type CollisionProvider = {
  /** After every step, to push the walker out of what it ran into. */
  resolve?(step: WalkStep): void
  /** Moves the walker in the controls' place, which then don't snap it to the floor. */
  applyMovement?(step: WalkStep & { moveDelta: Vector3 }): void
}

export type FirstPersonControlsHandle = ReturnType<typeof createFirstPersonControls>

export const DEFAULT_EYE_HEIGHT = 1.6
const DEFAULT_KEYS = { forward: 'KeyW', back: 'KeyS', left: 'KeyA', right: 'KeyD' }
const MAX_STEP_SECONDS = 0.1
const HIGHEST_STAIR = 0.6
/** How far above the eye a floor is looked for where none is below it: a scene may begin with the walker in the ground. */
const DEEPEST_START = 2
const UP = new Vector3(0, 1, 0)

/** Walking by keys, looking with the locked pointer. */
export function createFirstPersonControls(
  ...[camera, element, section, extras = {}]: Parameters<ControlsBuilder>
) {
  const listening = new AbortController()
  const { signal } = listening
  const look = createMouseLook(camera, element, section, signal)
  const { pointerLock } = look
  const held = new Set<string>()
  let collisions: CollisionProvider | null | undefined
  let previousUpdate: number | undefined
  /** The floor, and how high the walker was put on it. */
  let footing: { floor: number; height: number } | undefined

  const controls = {
    halvixControlsKind: 'firstPerson',
    pointerLock,
    movementRoot: extras.movementRoot ?? camera,
    moveSpeed: finite(section.moveSpeed) ?? 4,
    eyeHeight: finite(section.eyeHeight) ?? DEFAULT_EYE_HEIGHT,
    lookSensitivity: finite(section.lookSensitivity) ?? DEFAULT_LOOK_SENSITIVITY,
    lookSmoothing: clamp(finite(section.lookSmoothing) ?? 0, 0, 1),
    get enabled() {
      return pointerLock.enabled
    },
    set enabled(value: boolean) {
      pointerLock.enabled = value !== false
    },
    getObject: () => camera,
    update,
    lock,
    unlock: () => pointerLock.unlock(),
    applyLookConfig: look.configure,
    setMovementRoot(root: Object3D) {
      if (isObject3D(root)) controls.movementRoot = root
    },
    setCollisionProvider(provider?: CollisionProvider | null) {
      collisions = provider
    },
    dispose() {
      if (pointerLock.isLocked) pointerLock.unlock()
      listening.abort()
      pointerLock.dispose()
    },
  }

  window.addEventListener('keydown', ({ code }) => controls.enabled && held.add(code), { signal })
  window.addEventListener('keyup', ({ code }) => held.delete(code), { signal })
  // a key that is let go in another window is never heard of
  window.addEventListener('blur', () => held.clear(), { signal })
  if (section.pointerLock !== false)
    element.addEventListener('click', () => controls.enabled && !pointerLock.isLocked && lock(), { signal })
  return controls

  /** The browser refuses for a moment after Escape; the next click asks again. */
  function lock() {
    attempt(
      () => element.requestPointerLock(),
      () => {},
    )
  }

  function update() {
    if (!controls.enabled) return
    const now = performance.now()
    const deltaSeconds = Math.min((now - (previousUpdate ?? now)) / 1000, MAX_STEP_SECONDS)
    previousUpdate = now
    look.update(deltaSeconds)
    if (deltaSeconds > 0) walk(deltaSeconds)
  }

  function walk(deltaSeconds: number) {
    const { movementRoot, eyeHeight, moveSpeed } = controls
    const step: WalkStep = { camera, movementRoot, deltaSeconds, eyeHeight }
    const moveDelta = heading()
    if (moveDelta.lengthSq() >= 1e-10) {
      moveDelta.setLength(moveSpeed * deltaSeconds)
      if (collisions?.applyMovement) collisions.applyMovement({ ...step, moveDelta })
      else movementRoot.position.add(moveDelta)
    }
    collisions?.resolve?.(step)
    if (extras.scene && section.floorSnap !== false && !collisions?.applyMovement) stand(extras.scene)
  }

  /** On what is underfoot, or a stair higher, so that neither a ceiling nor a wall is taken for the floor. */
  function stand(scene: Scene) {
    const { movementRoot, eyeHeight } = controls
    // a rig carries the camera at eye height itself
    const [toRoot, toEye] = movementRoot === camera ? [eyeHeight, 0] : [0, eyeHeight]
    const { position } = movementRoot
    const floorBelow = (height: number) => floorHeightUnder(movementRoot, height, scene, camera)
    const eye = position.y + toEye
    const floor =
      footing?.height === position.y
        ? floorBelow(footing.floor + HIGHEST_STAIR)
        : (floorBelow(eye) ?? floorBelow(eye + DEEPEST_START)) // it has just come here
    if (floor === undefined) return
    position.y = floor + toRoot
    footing = { floor, height: position.y }
  }

  function heading() {
    const pressed = (way: keyof typeof DEFAULT_KEYS) =>
      Number(held.has(trimmed(recordOf(section.keys)[way]) || DEFAULT_KEYS[way]))
    const forward = camera.getWorldDirection(new Vector3()).setY(0)
    if (forward.lengthSq() < 1e-8) forward.set(0, 0, -1)
    const right = forward.normalize().clone().cross(UP)
    return forward
      .multiplyScalar(pressed('forward') - pressed('back'))
      .addScaledVector(right, pressed('right') - pressed('left'))
  }
}

export function applyFirstPersonConfig(controls: SceneControls, section: JsonRecord) {
  takeNumbers(controls, section, 'moveSpeed', 'eyeHeight', 'lookSensitivity', 'lookSmoothing')
  ;(controls as FirstPersonControlsHandle).applyLookConfig(section)
  controls.update()
}
