import { expect, test } from 'vitest'
import { parseMultiAngleSettings } from '#renderer/canvas/tools/image-stages/angle-settings'
import { parseLightingSettings, withLighting } from '#renderer/canvas/tools/image-stages/lighting-settings'
import { buildRelightPrompt } from './lighting/relight-prompt.ts'
import {
  correctionValues,
  defaultPanoramaView,
  panoramaCaptureViews,
} from '#renderer/canvas/tools/image-stages/panorama-view'

test('whatever a node has stored becomes usable settings', () => {
  expect(parseMultiAngleSettings({ azimuth: 270, elevation: 99, distance: 'far', lens: 7 })).toMatchObject({
    azimuth: -90,
    elevation: 80,
    distance: 4.8,
    lens: 'standard',
  })
  expect(parseLightingSettings({ lightColor: 'red', preset: 'lost' })).toEqual(parseLightingSettings(null))
})

test("a preset's words are in the prompt only while the lights are as it sets them", () => {
  const neon = withLighting(parseLightingSettings({}), { preset: 'neon' })
  expect(buildRelightPrompt(withLighting(neon, { smartMode: true }))).toContain('futuristic urban mood')
  expect(buildRelightPrompt(withLighting(neon, { rimBrightness: 1 }))).not.toContain('futuristic urban mood')
})

test.each([
  ['sphere', 1, '300/20'],
  ['sphere', 4, '300/0 30/0 120/0 210/0'],
  ['sphere', 12, '300/45 30/45 120/45 210/45 300/0 30/0 120/0 210/0 300/-45 30/-45 120/-45 210/-45'],
  ['cylinder', 12, '300/0 330/0 0/0 30/0 60/0 90/0 120/0 150/0 180/0 210/0 240/0 270/0'],
] as const)('in a %s, %i views look around', (mode, count, wanted) => {
  const views = panoramaCaptureViews(mode, count, { yaw: -60, pitch: 20 })
  expect(views.map(({ yaw, pitch }) => `${yaw}/${pitch}`).join(' ')).toBe(wanted)
})

test('showing the original switches every correction off', () => {
  const plain = defaultPanoramaView()
  const corrected = {
    ...plain,
    lensEnabled: true,
    perspectiveEnabled: true,
    levelRotation: 5,
    seamEnabled: true,
  }
  expect(correctionValues(corrected).crop).toBeGreaterThan(1)
  expect(correctionValues({ ...corrected, showOriginal: true })).toEqual(correctionValues(plain))
})
