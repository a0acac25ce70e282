/*
 * Steers the camera from its canvas while the pointer is locked. A click asks for the lock, and
 * the browser's pointerlockchange event, not the click, decides whether looking through is on. Key
 * events only fill a set of held keys; the walking itself happens in beforeFrame, which asks for
 * another frame as long as a key is held. Turning or walking also leaves the current anchor
 * through the shared state.
 */
import { useEventListener } from '@vueuse/core'
import { ElMessage } from 'element-plus'
import { watch } from 'vue'
import { normalize, times, vector } from '#director-document/math/vectors'
import { translateUi } from '#renderer/i18n'
import type { Anchors } from './anchors.ts'
import type { EditorState } from './editor-state.ts'
import type { EditorView } from './view.ts'

const WALK = { metresPerSecond: 8, longestStep: 0.05 }
const MOVEMENT_KEYS = ['KeyW', 'KeyA', 'KeyS', 'KeyD', 'Space', 'ShiftLeft', 'ShiftRight']
/** In millimetres. */
const WHEEL_STEPS = [
  ...Array.from({ length: 30 }, (_, index) => index + 6),
  40,
  45,
  50,
  55,
  60,
  65,
  70,
  80,
  90,
  100,
  110,
]

/**
 * Steps to the nearest listed length strictly beyond the present one: from 42, longer gives 45 and
 * shorter gives 40. The tiny margin keeps a length such as 39.9999999 from being stepped to 40,
 * and beyond the ends of the list the result is 110 or 6.
 */
const nextFocalLength = (present: number, longer: boolean) =>
  longer
    ? (WHEEL_STEPS.find(step => step > present + 1e-6) ?? 110)
    : (WHEEL_STEPS.findLast(step => step < present - 1e-6) ?? 6)

/** Camera view in the first person: the mouse turns, the keys walk, the wheel zooms and the right button records. */
export function useLookThrough(state: EditorState, view: EditorView, anchors: Anchors) {
  const canvas = () => state.live?.canvas
  const held = new Set<string>()
  let asking = false
  let lastFrame = 0

  const end = () => void (state.lookingThrough && state.halt())
  const { leaveAnchor } = state

  async function start(element: HTMLCanvasElement) {
    if (!state.ready || document.hidden || asking) return
    const { heldView } = state
    state.playing = false
    // The asking flag bars a second request while the first is pending. The view is held before
    // the lock arrives, and put back as it was if the browser refuses.
    state.heldView = asking = true
    element.focus({ preventScroll: true })
    try {
      await element.requestPointerLock()
    } catch {
      state.heldView = heldView
      if (element.isConnected)
        ElMessage.error(translateUi('无法锁定鼠标，请点击场景后重试；按 Esc 可退出取景'))
    }
    asking = false
  }

  useEventListener(document, 'pointerlockchange', () => {
    state.lookingThrough = document.pointerLockElement === canvas()
    if (state.lookingThrough) leaveAnchor()
  })
  // Keys still down when the lock is gained or lost are forgotten, as their keyup may not reach
  // the canvas and the camera would walk on.
  watch(
    () => state.lookingThrough,
    () => held.clear(),
  )
  useEventListener(canvas, 'blur', end)
  useEventListener(canvas, 'contextmenu', event => event.preventDefault())
  useEventListener(
    canvas,
    'mousemove',
    ({ movementX, movementY }) => state.lookingThrough && (movementX || movementY) && leaveAnchor(),
  )

  useEventListener(canvas, 'click', ({ button }) => {
    if (state.viewMode !== 'camera' || button !== 0) return
    if (state.lookingThrough) end()
    else void start(canvas()!)
  })

  useEventListener(canvas, 'mousedown', event => {
    if (state.viewMode !== 'camera' || event.button !== 2) return
    event.preventDefault()
    anchors.record()
  })

  useEventListener(
    canvas,
    'wheel',
    event => {
      event.preventDefault()
      if (state.viewMode !== 'camera' || !event.deltaY) return
      state.playing = false
      const focalLength = nextFocalLength(state.focalLength, event.deltaY < 0)
      if (state.cameraRecording && !state.lookingThrough) anchors.setFocalLength(focalLength)
      else view.zoomTo(focalLength)
    },
    { passive: false },
  )

  useEventListener(canvas, 'keydown', event => {
    const { code, key, ctrlKey, metaKey, altKey } = event
    const walks = state.lookingThrough && MOVEMENT_KEYS.includes(code) && !(ctrlKey || metaKey || altKey)
    if (key === 'Escape') end()
    else if (!walks) return
    event.preventDefault()
    event.stopPropagation()
    if (!walks) return
    // The clock starts with the first key, so the time spent standing still is not counted as
    // walking.
    if (!held.size) lastFrame = performance.now()
    held.add(code)
    state.live!.stage.invalidate()
  })
  useEventListener(canvas, 'keyup', event => held.delete(event.code) && event.preventDefault())

  return {
    beforeFrame() {
      if (!held.size || !state.live) return
      const now = performance.now()
      // A frame after 16 ms moves 0.128 m; after a stall of 300 ms the cap of 0.05 s allows just
      // 0.4 m.
      const far = Math.min(WALK.longestStep, (now - lastFrame) / 1000) * WALK.metresPerSecond
      lastFrame = now
      const down = (...codes: string[]) => Number(codes.some(code => held.has(code)))
      const way = vector(
        down('KeyD') - down('KeyA'),
        down('Space') - down('ShiftLeft', 'ShiftRight'),
        down('KeyW') - down('KeyS'),
      )
      const step = times(normalize(way), far)
      const { walker, stage } = state.live
      // Both walker moves stay level however the camera is tilted, so height is changed
      // separately.
      walker.moveForward(step.z)
      walker.moveRight(step.x)
      stage.camera.position.y += step.y
      leaveAnchor()
      stage.invalidate()
    },
  }
}
