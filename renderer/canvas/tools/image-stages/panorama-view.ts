import { clamp } from '@vueuse/core'
import type { Size } from '#renderer/canvas/core/graph/box'
import { radians } from './directions.ts'

/** All around and from top to bottom, or only all around. */
export type PanoramaMode = 'sphere' | 'cylinder'

/** The tool actions that show a picture from inside. */
export const panoramaPreviewIds = { sphere: 'image:previewSphere', cylinder: 'image:previewCylinder' }

export const noCorrections = {
  lensEnabled: false,
  lensMode: 'barrel' as 'barrel' | 'pincushion',
  lensStrength: 40,
  perspectiveEnabled: false,
  horizontalPerspective: 0,
  verticalPerspective: 0,
  levelRotation: 0,
  stretchEnabled: false,
  horizontalStretch: 0,
  verticalStretch: 0,
  stretchCenter: 0,
  horizonEnabled: false,
  horizonOffset: 0,
  waveAmplitude: 0,
  wavePhase: 0,
  waveCount: 1,
  seamEnabled: false,
  seamWidth: 3,
  showOriginal: false,
}

export const defaultPanoramaView = () => ({
  yaw: 0,
  pitch: 0,
  /** From the top of the frame to its bottom. */
  fov: 60,
  captureCount: 1 as 1 | 4 | 12,
  captureLayout: 'combined' as 'combined' | 'separate',
  ...noCorrections,
  showGrid: false,
})

/** Of an open preview; it isn't stored. Angles are in degrees. */
export type PanoramaViewSettings = ReturnType<typeof defaultPanoramaView>
export type Look = Pick<PanoramaViewSettings, 'yaw' | 'pitch'>

export type PanoramaCapture = {
  count: number
  columns: number
  /** One for each view, or all views in one. */
  images: (Size & { blob: Blob; label: string })[]
}

/** What a preview offers to those around it. */
export type PanoramaPreview = {
  loading: () => boolean
  ready: () => boolean
  capture: () => Promise<PanoramaCapture>
}

export const CAPTURE_SIZE = { width: 1280, height: 720 }

/** A cylinder's open ends never show. */
export function fovLimits(mode: PanoramaMode, aspect = 4) {
  const max = mode === 'sphere' ? 100 : Math.min(90, (0.98 * 2 * Math.atan(Math.PI / aspect) * 180) / Math.PI)
  return { min: Math.min(25, max / 2), max }
}

export const normalizeLook = (mode: PanoramaMode, { yaw, pitch }: Look): Look => ({
  yaw: ((yaw % 360) + 360) % 360,
  pitch: mode === 'sphere' ? clamp(pitch, -85, 85) : 0,
})

/** One view looks where the preview does. More go around the horizon, twelve in a sphere also above and below it. */
export function panoramaCaptureViews(mode: PanoramaMode, count: number, look: Look) {
  const around = count === 12 && mode === 'cylinder' ? 12 : 4
  return Array.from({ length: count }, (_, index) => {
    const pitch = count === 1 ? look.pitch : count === 12 ? 45 - Math.floor(index / 4) * 45 : 0
    return normalizeLook(mode, { yaw: look.yaw + ((index % around) * 360) / around, pitch })
  })
}

/** The corrections as the numbers that drawing takes; those that are off have no effect. */
export function correctionValues(view: PanoramaViewSettings) {
  const on = (enabled: boolean, value: number) => (enabled && !view.showOriginal ? value : 0)
  const lens = on(view.lensEnabled, view.lensStrength / (view.lensMode === 'barrel' ? -400 : 400))
  const keystone = [view.horizontalPerspective, view.verticalPerspective].map(value =>
    on(view.perspectiveEnabled, value / 160),
  )
  const level = on(view.perspectiveEnabled, radians(view.levelRotation))
  const [cos, sin] = [Math.abs(Math.cos(level)), Math.abs(Math.sin(level))]
  const [across, down] = [cos + (sin * 9) / 16, cos + (sin * 16) / 9]
  const leaning = Math.abs(keystone[0]!) * across + Math.abs(keystone[1]!) * down
  return {
    lens,
    keystone,
    level,
    /** Enlarges the view just enough to keep its empty corners out of the frame. */
    crop: Math.max(1, (1 + Math.max(0, lens)) * Math.max(across, down) + leaning),
    stretch: [
      on(view.stretchEnabled, view.horizontalStretch / 100),
      on(view.stretchEnabled, view.verticalStretch / 125),
    ],
    stretchCenter: 0.5 + view.stretchCenter / 360,
    horizon: on(view.horizonEnabled, view.horizonOffset / 100),
    wave: [on(view.horizonEnabled, view.waveAmplitude / 100), view.waveCount, radians(view.wavePhase)],
    seam: on(view.seamEnabled, view.seamWidth / 100),
  }
}
