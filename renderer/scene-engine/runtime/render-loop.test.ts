/*
 * Tests the render loop, the choice of frame rate and the refitting of an orthographic camera. The
 * loop runs on a hand-driven frame queue instead of the browser's, so a test decides which frames
 * come and when. A log of hooks and draws shows what each frame did.
 */
import { OrthographicCamera, Scene, type WebGLRenderer } from 'three'
import { expect, test } from 'vitest'
import { applyCameraConfig, createCameraFromConfig } from './cameras.ts'
import { createRenderLoop, type RenderLoopOptions } from './render-loop.ts'
import { resolveRenderLoopOptions } from './scene-runtime.ts'

function startLoop(config: RenderLoopOptions) {
  const log: string[] = []
  const requests = new Map<number, (now: number) => void>()
  const start = performance.now()
  const loop = createRenderLoop({
    scene: new Scene(),
    camera: createCameraFromConfig(),
    renderer: { render: () => log.push('draw'), domElement: { clientWidth: 0 } } as unknown as WebGLRenderer,
    config,
    beforeFrame: () => log.push('frame'),
    // Map.set returns the map, which is truthy, so the id given is 1. One slot is enough, as the
    // loop holds at most one pending frame.
    requestFrame: callback => requests.set(1, callback) && 1,
    cancelFrame: id => requests.delete(id),
  })
  loop.start()
  const framesAt = (...times: number[]) => {
    for (const time of times) {
      const callback = requests.get(1)
      // Emptied before the callback runs, or the next frame it books would be lost.
      requests.clear()
      callback?.(start + time)
    }
    // splice empties the log, so each call reports only its own frames.
    return log.splice(0).join(' ')
  }
  return { loop, framesAt }
}

test('on demand, draws once for any number of requests, and nothing when stopped', () => {
  const { loop, framesAt } = startLoop({ scheduleMode: 'demand' })
  expect(framesAt(0, 16)).toBe('frame draw')
  expect([loop.invalidate(), loop.invalidate(), framesAt(32, 48)]).toEqual([true, false, 'frame draw'])
  loop.invalidate()
  loop.stop()
  expect([loop.invalidate(), loop.renderOnce(), framesAt(64)]).toEqual([false, false, ''])
})

test('the throttle skips only the drawing, and never a picture that was asked for', () => {
  // At 0.1 frames a second the interval is 10,000 ms. The frame at 6000 is too early; the one at
  // 12,000 draws and leaves 2000 over, so 18,000 counts as 8000 and is skipped, and 24,000 counts
  // as 14,000 and draws.
  const slow = { lowFps: true, fps: 0.1 }
  const times = [6000, 12_000, 18_000, 24_000]
  expect(startLoop(slow).framesAt(...times)).toBe('frame frame draw frame frame draw')
  expect(startLoop({ ...slow, scheduleMode: 'demand' }).framesAt(...times)).toBe('frame frame draw')
})

test.each([
  [{}, { fps: 30 }, { fps: 30, lowFps: false }],
  [{ fps: 24 }, { fps: 30, lowFps: true }, { fps: 24, lowFps: true }],
  [{ fps: -5 }, {}, { fps: 60, lowFps: false }],
  [{ fps: 24, lowFps: true }, { overrideSceneRenderLoop: true }, { fps: 60, lowFps: false }],
])('the rate of %j under the policy %j', (section, policy, rate) =>
  expect(resolveRenderLoopOptions(section, policy)).toEqual(rate),
)

test('an orthographic camera keeps its height through any number of refits', () => {
  const section = { type: 'ORTHO', zoom: 2 }
  const camera = createCameraFromConfig(section, 200, 100) as OrthographicCamera
  expect([camera.right, camera.top]).toEqual([100, 50])
  // Half of 300 by 100 gives 150 and 50. The zoom stays in camera.zoom and isn't worked into the
  // edges.
  for (const width of [400, 300]) applyCameraConfig(camera, section, { width, height: 100 })
  expect([camera.right, camera.top, camera.zoom]).toEqual([150, 50, 2])
})
