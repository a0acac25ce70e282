/*
 * Checks in a browser page that particles, textured planes, sprites, instanced boxes and outline
 * passes move and draw as their records ask. The shared `view` draws on demand, so tests step time
 * by hand with `advance` and then measure the picture with `seen` or `colorAt`. Its 16 by 9 units
 * enter the sample points and expected distances, so a change to the camera means working those
 * out again. Functions given to `page.evaluate` run in the page and see this module's values only
 * when they are passed as arguments.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { HTTPRequest } from 'puppeteer-core'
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
    // Steps are at most 0.1 seconds long, so 0.25 becomes 0.1, 0.1 and about 0.05. The 0.001 limit
    // drops the tiny remainder that repeated subtraction can leave.
    for (; seconds > 0.001; seconds -= 0.1) engine.updateSceneMotion(runtime.scene, Math.min(0.1, seconds))
  }, seconds)

/** How much of the picture isn't black, and between which heights. */
const seen = () =>
  scene.page.evaluate(({ pixels, runtime } = window.sample) => {
    const bytes = pixels(runtime)
    const { width, height } = runtime.renderer.domElement
    const rows = []
    // Each pixel takes four bytes, and only the first, red, is tested. The row becomes a height in
    // world units: row 0 gives -4.5 and the middle row 0. With no pixel lit, the extremes are
    // Infinity and -Infinity, so the count needs checking as well.
    for (let pixel = 0; pixel < width * height; pixel++)
      if (bytes[pixel * 4]! > 40) rows.push((Math.floor(pixel / width) / height - 0.5) * 9)
    return { pixels: rows.length, lowest: Math.min(...rows), highest: Math.max(...rows) }
  })

/** Reads what the document gives it as the built-in step reads its own. */
const OWN_STEP = `
  uniform float delta;
  uniform vec3 pull;
  void main() {
    vec4 particle = texture2D(texturePosition, gl_FragCoord.xy / resolution.xy);
    particle.y = particle.y < -2.0 ? 2.0 : particle.y + pull.y * delta;
    gl_FragColor = particle;
  }`

// The padded ' GpuCompute ' has to be understood like the plain name. The custom shader wraps from
// -2 to 2, which fits the box of height 4 below, and its `pull` of -1 matches the speed of the
// other cases.
test.each([
  ['the graphics card', { simulation: ' GpuCompute ' }],
  [
    'a shader of its own',
    { simulation: 'gpuCompute', compute: { fragmentShader: OWN_STEP, uniforms: { pull: { y: -1 } } } },
  ],
  ['the processor', {}],
])('particles that %s moves fall, and come back at the top of their box', async (_who, fields) => {
  const bounds = { width: 4, height: 4, depth: 0 }
  // Without attenuation the size is in pixels, so the single particle is a small dot whose lowest
  // row can be followed.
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
  // One second at speed 1 lowers the dot by about 1. If it passed the bottom meanwhile, it has
  // risen instead: from -1.5 it ends near 1.5, so `fallen` is about -3, which the second condition
  // accepts.
  expect(Math.abs(fallen - 1) < 0.15 || fallen < -2.8).toBe(true)
  // Forty units are ten times the height of the box, so a dot that didn't come back would be far
  // out of view.
  await advance(40)
  const { pixels } = await seen()
  expect(pixels).toBeGreaterThan(4)
})

test('without a renderer, particles fall back to points', async () => {
  const record = await scene.page.evaluate(async ({ engine } = window.sample) => {
    const emitter = { objType: 'particleEmitter', halvixId: 'rain', simulation: 'gpuCompute' }
    // No canvas is passed, which leaves the emitter without a renderer to compute on. Its record
    // also gives no count, so the 1000 expected below is the default.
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

// The first shader doesn't compile. The second is the working one from above, but gets a plain
// number for its vec3 `pull`.
test.each([
  ['a shader that isn’t one', { fragmentShader: 'void main() { fall }' }],
  ['a value that its shader can’t take', { fragmentShader: OWN_STEP, uniforms: { pull: 7 } }],
])('with %s, particles fall back to points, and the scene goes on', async (_what, compute) => {
  const emitter = { objType: 'particleEmitter', halvixId: 'rain', simulation: 'gpuCompute', compute }
  await show({
    sceneConfig: view,
    objectList: [emitter, { objType: 'box', geometry: { width: 9, height: 9, depth: 9 } }],
  })
  await advance(0.1)
  expect(await colorAt()).toEqual([255, 255, 255])
  expect(takeComplaints()).toEqual([
    expect.stringMatching(/^\[particleEmitter\] gpuCompute (init failed|could not be created):/),
    '[particleEmitter] gpuCompute init failed, fell back to cpu',
  ])
})

test('no picture waits for another', async () => {
  writeFileSync(join(scene.site.webRoot, 'red.png'), drawPicture('color=red:s=8x8'))
  const held: HTTPRequest[] = []
  await scene.page.setRequestInterception(true)
  scene.page.on('request', request => {
    // `push` returns the new length, so the first request is held until a second arrives, and then
    // both go on. If pictures were loaded one after another, the second would never be asked for
    // and the first never answered.
    if (held.push(request) === 2) void held[0]!.continue()
    if (held.length > 1) void request.continue()
  })
  // The query makes the two addresses differ, so that one request can't serve both planes.
  const plane = (x: number) => ({
    ...{ objType: 'plane', position: { x }, geometry: { width: 4, height: 4 } },
    material: { textureUrl: `/red.png?${x}` },
  })
  await show({ sceneConfig: view, objectList: [plane(-4), plane(4)] })
  for (const x of [0.25, 0.75]) expect((await colorAt(x))[0]).toBeGreaterThan(200)
})

test('a picture slides over its plane, and rests on a sprite', async () => {
  // The left half is lime and the right half red.
  const picture = drawPicture('color=red:s=8x8,drawbox=w=4:color=lime:t=fill')
  writeFileSync(join(scene.site.webRoot, 'halves.png'), picture)
  const material = { textureUrl: '/halves.png', magFilter: 'nearest', generateMipmaps: false }
  const size = { width: 4, height: 4 }
  const sprite = { objType: 'sprite', size: 4, position: { x: 4 }, material }
  await show({
    // both have one picture
    sceneConfig: { ...view, extensions: { assetLibrary: { textureUrlCache: true } } },
    objectList: [
      { objType: 'plane', geometry: size, position: { x: -4 }, material, motion: ' Scroll_UV ', speed: -5 },
    ],
  })
  // Whatever isn't strongly red reads as 'lime', even black, so the 'red' at x = 5 is what proves
  // that the sprite is drawn.
  const sides = () =>
    Promise.all([-5, -3, 3, 5].map(async x => ((await colorAt(0.5 + x / 16))[0]! > 200 ? 'red' : 'lime')))
  await advance(1)
  // The sprite joins when the plane's picture has already slid by half its width, and must not
  // take over that shift although the cache is on. After another second the plane is back at lime,
  // then red, and the sprite hasn't changed.
  await scene.page.evaluate(async sprite => {
    const { engine, runtime } = window.sample
    await engine.addObjectFromDescriptorAsync(runtime.scene, sprite)
  }, sprite)
  await expect.poll(sides).toEqual(['red', 'lime', 'lime', 'red'])
  await advance(1)
  expect(await sides()).toEqual(['lime', 'red', 'lime', 'red'])
})

test('a thousand boxes are drawn at once; passes outline what they name', async () => {
  // Forty to a row makes 25 rows: x runs from -4 to 3.8 and y from -2.4 to 2.4, well inside the
  // view.
  const transforms = Array.from({ length: 1000 }, (_, index) => ({
    position: { x: (index % 40) * 0.2 - 4, y: Math.floor(index / 40) * 0.2 - 2.4 },
  }))
  const small = { width: 0.1, height: 0.1, depth: 0.1 }
  const crowd = { objType: 'instanced', halvixId: 'crowd', geometry: small, transforms }
  await show({ sceneConfig: view, objectList: [crowd] })
  const calls = await scene.page.evaluate(({ pixels, runtime } = window.sample) => {
    pixels(runtime)
    // The renderer counts draw calls per frame, so 1 means that a single call covered the whole
    // thousand.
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
        // The composer has to be set before the await ends, because `render` is called on it
        // straight afterwards.
        onRuntimeReady({ runtime }) {
          runtime.composer = new EffectComposer(runtime.renderer!)
        },
      },
    )
    runtime.composer!.render()
    const gl = runtime.renderer.getContext()
    const bytes = new Uint8Array(gl.drawingBufferWidth * gl.drawingBufferHeight * 4)
    // Read in the same turn as the render, since a browser may clear a WebGL drawing buffer once
    // the frame has been shown.
    gl.readPixels(0, 0, gl.drawingBufferWidth, gl.drawingBufferHeight, gl.RGBA, gl.UNSIGNED_BYTE, bytes)
    const colors = []
    // Green above 100 picks out the outline, as the box itself is black. The red of those pixels
    // is kept because white is high in green too, and would push `reddest` to 255.
    for (let at = 0; at < bytes.length; at += 4) if (bytes[at + 1]! > 100) colors.push(bytes[at])
    return { green: colors.length, reddest: Math.max(...(colors as number[])) }
  }, view)
  expect(outline.green).toBeGreaterThan(50)
  expect(outline.reddest).toBeLessThan(50)
})
