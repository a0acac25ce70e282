import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { drawPicture } from '#tests/support/picture-desk'
import { useScenePage } from './scene-page.ts'

const scene = useScenePage()
const { show, colorAt, takeComplaints } = scene

/** Moves only when the test says so. Sixteen units wide. */
const view = {
  camera: { type: 'ortho', top: 4.5, bottom: -4.5, position: { z: 20 } },
  controls: { enabled: false },
  renderLoop: { scheduleMode: 'demand' },
  lights: [],
}

const advance = (seconds: number) =>
  scene.page.evaluate(seconds => {
    const { engine, runtime } = window.sample
    for (; seconds > 0.001; seconds -= 0.1) engine.updateSceneMotion(runtime.scene, Math.min(0.1, seconds))
  }, seconds)

/** How much of the picture isn't black, and between which heights. */
const seen = () =>
  scene.page.evaluate(({ pixels, runtime } = window.sample) => {
    const bytes = pixels(runtime)
    const { width, height } = runtime.renderer.domElement
    const rows = []
    for (let pixel = 0; pixel < width * height; pixel++)
      if (bytes[pixel * 4]! > 40) rows.push((Math.floor(pixel / width) / height - 0.5) * 9)
    return { pixels: rows.length, lowest: Math.min(...rows), highest: Math.max(...rows) }
  })

test.each([
  ['the graphics card', { simulation: ' GpuCompute ' }],
  ['the processor', {}],
])('particles that %s moves fall, and come back at the top of their box', async (_who, fields) => {
  const bounds = { width: 4, height: 4, depth: 0 }
  const material = { size: 4, sizeAttenuation: false }
  await show({
    sceneConfig: view,
    objectList: [
      {
        objType: 'particleEmitter',
        halvixId: 'rain',
        count: 1,
        bounds,
        material,
        velocity: { y: -1 },
        speed: 1,
        ...fields,
      },
    ],
  })
  await advance(0.1)
  const before = await seen()
  await advance(1)
  const after = await seen()
  expect(before.pixels).toBeGreaterThan(4)
  const fallen = before.lowest - after.lowest
  expect(Math.abs(fallen - 1) < 0.15 || fallen < -2.8).toBe(true)
  await advance(40)
  const { pixels } = await seen()
  expect(pixels).toBeGreaterThan(4)
})

test('without a renderer, particles fall back to points', async () => {
  const record = await scene.page.evaluate(async ({ engine } = window.sample) => {
    const emitter = { objType: 'particleEmitter', halvixId: 'rain', simulation: 'gpuCompute' }
    const { scene } = await engine.createJsonScene({ objectList: [emitter] })
    return engine.getObjectByHalvixId('rain', scene)!.userData.objJson as Record<string, unknown>
  })
  expect(record).toMatchObject({
    ...{ objType: 'points', count: 1000 },
    userData: { particleEmitter: { simulation: 'cpu', requestedSimulation: 'gpuCompute' } },
  })
  expect(takeComplaints()).toEqual([
    '[particleEmitter] simulation=gpuCompute unavailable in this environment, fell back to cpu',
  ])
})

test('a picture slides over its plane, and rests on a sprite', async () => {
  const picture = drawPicture('color=red:s=8x8,drawbox=w=4:color=lime:t=fill')
  writeFileSync(join(scene.site.webRoot, 'halves.png'), picture)
  const material = { textureUrl: '/halves.png', magFilter: 'nearest', generateMipmaps: false }
  const size = { width: 4, height: 4 }
  await show({
    sceneConfig: view,
    objectList: [
      { objType: 'plane', geometry: size, position: { x: -4 }, material, motion: ' Scroll_UV ', speed: -5 },
      { objType: 'sprite', size: 4, position: { x: 4 }, material },
    ],
  })
  const sides = () =>
    Promise.all([-5, -3, 3, 5].map(async x => ((await colorAt(0.5 + x / 16))[0]! > 200 ? 'red' : 'lime')))
  await expect.poll(sides).toEqual(['lime', 'red', 'lime', 'red'])
  await advance(1)
  expect(await sides()).toEqual(['red', 'lime', 'lime', 'red'])
})

test('a thousand boxes are drawn at once; passes outline what they name', async () => {
  const transforms = Array.from({ length: 1000 }, (_, index) => ({
    position: { x: (index % 40) * 0.2 - 4, y: Math.floor(index / 40) * 0.2 - 2.4 },
  }))
  const small = { width: 0.1, height: 0.1, depth: 0.1 }
  const crowd = { objType: 'instanced', halvixId: 'crowd', geometry: small, transforms }
  await show({ sceneConfig: view, objectList: [crowd] })
  const calls = await scene.page.evaluate(({ pixels, runtime } = window.sample) => {
    pixels(runtime)
    return runtime.renderer.info.render.calls
  })
  expect([calls, (await seen()).pixels > 1000]).toEqual([1, true])

  const outline = await scene.page.evaluate(async view => {
    const { engine, EffectComposer } = window.sample
    const runtime = await engine.createJsonScene(
      {
        sceneConfig: view,
        objectList: [
          { objType: 'box', halvixId: 'chosen', material: { color: 'black' } },
          { objType: 'pass', passType: 'render' },
          {
            objType: 'pass',
            halvixId: 'chosen',
            edgeThickness: 4,
            visibleEdgeColor: '#00ff00',
            pulsePeriod: 0,
          },
        ],
      },
      {
        canvas: Object.assign(document.createElement('canvas'), { width: 320, height: 180 }),
        onRuntimeReady({ runtime }) {
          runtime.composer = new EffectComposer(runtime.renderer!)
        },
      },
    )
    runtime.composer!.render()
    const gl = runtime.renderer.getContext()
    const bytes = new Uint8Array(gl.drawingBufferWidth * gl.drawingBufferHeight * 4)
    gl.readPixels(0, 0, gl.drawingBufferWidth, gl.drawingBufferHeight, gl.RGBA, gl.UNSIGNED_BYTE, bytes)
    const colors = []
    for (let at = 0; at < bytes.length; at += 4) if (bytes[at + 1]! > 100) colors.push(bytes[at])
    return { green: colors.length, reddest: Math.max(...(colors as number[])) }
  }, view)
  expect(outline.green).toBeGreaterThan(50)
  expect(outline.reddest).toBeLessThan(50)
})
