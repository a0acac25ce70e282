// What the page offers, with stand-ins for a scene that runs without one.

export type RequestFrame = (callback: (now: number) => void) => number
export type CancelFrame = (handle: number) => void

const FRAME_MS = 16

export const requestFrame: RequestFrame = callback =>
  globalThis.requestAnimationFrame?.(callback) ??
  Number(setTimeout(() => callback(performance.now()), FRAME_MS))

export const cancelFrame: CancelFrame = handle => (globalThis.cancelAnimationFrame ?? clearTimeout)(handle)

export const windowSize = () => ({ width: globalThis.innerWidth || 1, height: globalThis.innerHeight || 1 })

/** Rounded, since 0.9 × (1 / 0.9) in floats is just under 1, which would cost the buffer a pixel. */
export function pixelRatio(ratioRate: unknown) {
  const rate = Number.isFinite(ratioRate) ? Number(ratioRate) : 1
  return Math.max(0.01, Math.round((globalThis.devicePixelRatio || 1) * rate * 1e6) / 1e6)
}
