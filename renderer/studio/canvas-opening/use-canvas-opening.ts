/*
 * Runs a timed sequence around opening a canvas: 160 ms of cover, a hold until the page holds a
 * canvas marked ready, then 280 ms of reveal. A listener on the document remembers the last press,
 * which gives the cover its starting point. `phase` is also the lock: `enter` does nothing unless
 * it is idle, and the `finally` makes it idle again.
 */
import { useEventListener, useMediaQuery } from '@vueuse/core'
import { onScopeDispose, reactive, ref, shallowRef } from 'vue'
import { pause } from '#contracts/pause'

export type OpeningPhase = 'idle' | 'cover' | 'hold' | 'abort' | 'reveal'
export type OpeningOrigin = { x: number; y: number; image?: string }
export type CanvasOpening = ReturnType<typeof useCanvasOpening>

const COVER_MS = 160
const REVEAL_MS = 280
const LONGEST_HOLD_MS = 5000
const PRESS_COUNTS_MS = 4000

const canvasReady = () => Boolean(document.querySelector('.studio-canvas [data-canvas-ready=true]'))

/** Covers the window from where the user pressed while the canvas opens, and lifts the cover once it can be used. */
export function useCanvasOpening() {
  const phase = ref<OpeningPhase>('idle')
  const origin = shallowRef<OpeningOrigin>({ x: 0, y: 0 })
  const still = useMediaQuery('(prefers-reduced-motion: reduce)')
  let mounted = true
  let press: (OpeningOrigin & { at: number }) | undefined
  onScopeDispose(() => (mounted = false))

  // Capturing on the document sees a press even if a handler further down stops it from bubbling.
  useEventListener(
    document,
    'pointerdown',
    ({ clientX: x, clientY: y, target }) => {
      const card = target instanceof Element ? target.closest('article, [data-portal-image]') : null
      press = { x, y, image: card?.querySelector('img')?.currentSrc, at: Date.now() }
    },
    { capture: true, passive: true },
  )

  /** `open` answers false when the canvas isn't wanted any more. */
  async function enter(open: () => boolean) {
    if (phase.value !== 'idle') return
    if (still.value) return void open()
    // An older press had nothing to do with this opening, such as one started from the keyboard.
    origin.value = press && Date.now() - press.at < PRESS_COUNTS_MS ? press : centreOfFocus()
    try {
      phase.value = 'cover'
      await pause(COVER_MS)
      if (!mounted) return
      if (!open()) {
        phase.value = 'abort'
        // Without this `await` the `finally` would run at once and cut the abort phase short.
        return await pause(COVER_MS)
      }
      phase.value = 'hold'
      const end = Date.now() + LONGEST_HOLD_MS
      // After five seconds the reveal goes ahead even if the canvas never became ready.
      while (mounted && !canvasReady() && Date.now() < end) await pause(60)
      // The first callback runs before the next paint, the second after it, so the ready canvas
      // has been drawn once.
      await nextFrame()
      await nextFrame()
      phase.value = 'reveal'
      await pause(REVEAL_MS)
    } finally {
      phase.value = 'idle'
    }
  }

  return reactive({ phase, origin, enter, isBusy: () => phase.value !== 'idle' })
}

function centreOfFocus(): OpeningOrigin {
  const { left, top, width, height } = document.activeElement!.getBoundingClientRect()
  return width && document.activeElement !== document.body
    ? { x: left + width / 2, y: top + height / 2 }
    : { x: innerWidth / 2, y: innerHeight / 2 }
}

const nextFrame = () => new Promise(requestAnimationFrame)
