import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { beforeEach, expect, test } from 'vitest'
import { convertSubSceneLayout } from '#renderer/scene-engine/complete/document/sub-scene-layouts'
import { stageDocument, workshopDocument } from './documents.ts'
import { useScenePage } from './scene-page.ts'

const scene = useScenePage()
const { show, colorAt, frames } = scene

let page: Page
beforeEach(() => {
  page = scene.page
})

const eye = () =>
  page.evaluate(() => {
    const { camera } = window.sample.runtime
    const { x, y, z } = camera.getWorldPosition(camera.position.clone())
    return { x, y, z, turn: camera.getWorldDirection(camera.position.clone()).x }
  })

test("the director's scene draws on demand, and outlives thirty others with the same ids", async () => {
  const outcome = await page.evaluate(
    async stage => {
      const { engine, fingerprint, show } = window.sample
      const settle = async () =>
        void [await new Promise(requestAnimationFrame), await new Promise(requestAnimationFrame)]
      let drawn = 0
      await show(stage, { beforeFrame: () => drawn++ })
      const { runtime } = window.sample
      await settle()
      await settle()
      const atRest = drawn
      runtime.invalidate()
      await settle()
      const picture = fingerprint(runtime)
      const cone = engine.getObjectByHalvixId('cone', runtime.scene)

      const offscreen = async (document: Record<string, unknown>) => {
        const other = await engine.createJsonScene(document, {
          canvas: window.document.createElement('canvas'),
        })
        const seen = {
          picture: fingerprint(other),
          ownCone: engine.getObjectByHalvixId('cone', other.scene)?.parent === other.scene,
        }
        other.dispose()
        other.renderer.forceContextLoss()
        return { ...seen, geometries: other.renderer.info.memory.geometries }
      }
      const twin = await offscreen(stage)
      const small = {
        ...stage,
        sceneConfig: { ...stage.sceneConfig, lights: [] },
        objectList: [{ halvixId: 'cone' }],
      }
      const others = []
      while (others.length < 30) others.push(...(await Promise.all([small, small, small].map(offscreen))))
      return {
        frames: [atRest, drawn],
        twin: { ...twin, picture: twin.picture === picture },
        others: others.every(other => other.ownCone && other.geometries === 0),
        stays: fingerprint(runtime) === picture && engine.getObjectByHalvixId('cone', runtime.scene) === cone,
      }
    },
    stageDocument(160, 90),
  )
  expect(outcome).toEqual({
    frames: [1, 2],
    twin: { picture: true, ownCone: true, geometries: 0 },
    others: true,
    stays: true,
  })
  expect(await colorAt(0.02, 0.98)).toEqual([0x20, 0x20, 0x24])
  const [red, green] = await colorAt(0.18, 0.4)
  expect(red).toBeGreaterThan(2 * green!)
})

test('solids cast shadows where the document switches them on', async () => {
  const fallingLeft = { type: 'directional', position: { x: 4, y: 4 }, shadow: true }
  const camera = {
    type: 'ortho',
    top: 3,
    bottom: -3,
    position: { y: 9, z: 0 },
    rotation: { x: -Math.PI / 2 },
  }
  await show({
    sceneConfig: {
      camera,
      renderer: { shadowMapEnabled: true },
      controls: { enabled: false },
      lights: [fallingLeft],
    },
    objectList: [
      { geometry: { width: 8, height: 0.1, depth: 8 }, material: { color: 'white' } },
      { position: { y: 1.5 } },
    ],
  })
  expect(await colorAt(0.5 - 1.5 / (6 * (16 / 9)))).toEqual([0, 0, 0])
  expect((await colorAt(0.5 + 1.5 / (6 * (16 / 9))))[0]).toBeGreaterThan(100)
})

test('the buffer keeps its size at 90 % zoom', async () => {
  await page.setViewport({ width: 320, height: 180, deviceScaleFactor: 0.9 })
  const width = await page.evaluate(async () => {
    const sceneConfig = { canvasWidth: 960, canvasHeight: 540, renderer: { ratioRate: 1 / devicePixelRatio } }
    const canvas = document.createElement('canvas')
    await window.sample.engine.createJsonScene({ sceneConfig }, { canvas })
    return canvas.width
  })
  expect(width).toBe(960)
})

test('one scene gives one picture, however it is written and loaded', async () => {
  const ball = { halvixId: 'ball', position: { x: 1 }, material: { type: 'basic', color: 'red' } }
  const plane = { halvixId: 'plane', objType: 'Plane', rotation: { rotationZ: 0.5 } }
  const group = { halvixId: 'group', objType: 'group', position: { x: -1 }, subScene: [plane] }
  const sceneConfig = { camera: { position: { z: 3 } }, lights: [] }
  const nested = { sceneConfig, objectList: [{ ...ball, objType: 'sphere' }, group] }
  const documents = [
    { worldInfo: { sphereModelList: [ball], groupList: [group], cameraPosition: { z: 3 }, lights: [] } },
    nested,
    convertSubSceneLayout(nested, 'flat'),
    convertSubSceneLayout(nested, 'subSceneList'),
    { sceneConfig },
  ]
  const pictures = await page.evaluate(async documents => {
    const { engine, fingerprint } = window.sample
    const pictures = []
    for (const written of documents)
      for (const load of [engine.createJsonScene, engine.createJsonSceneSimple])
        pictures.push(fingerprint(await load(written, { canvas: document.createElement('canvas') })))
    return pictures
  }, documents)
  expect(new Set(pictures.slice(0, 8)).size).toBe(1)
  expect(pictures[8]).not.toBe(pictures[0])
})

test("a model's text loads from the page's address, and gets its diagnosis when cut off", async () => {
  const text = `\`\`\`json
    { "sceneConfig": { "camera": { "position": { "y": 3, "z": 0 }, "rotation": { "x": -Math.PI/2 } }, "controls": { "enabled": false } },
      "objectList": [ // the floor
        { "objType": "plane", "rotation": { "x": -Math.PI/2 }, "material": { "color": "#00ff00" }, }, ] }\n\`\`\``
  const statusOf = async (name: string, content: string) => {
    writeFileSync(join(scene.site.webRoot, name), content)
    await page.goto(`${scene.site.origin}/?scene=/${name}`)
    return (await page.waitForFunction(() => document.getElementById('progressBar')?.textContent)).jsonValue()
  }
  expect(await statusOf('cut.json', text.slice(0, text.indexOf('"material"')))).toContain(
    'JSON appears truncated',
  )
  expect(await statusOf('whole.json', text)).toBe('Load complete!')
  expect(await colorAt()).toEqual([0, 255, 0])
})

test('combined solids, native records and heat maps are drawn, and freed', async () => {
  await show(workshopDocument())
  await frames(2)
  const at = (x: number, y: number) => colorAt(0.5 + x / 7.82, 0.5 + y / 4.4)
  const background = [0x20, 0x20, 0x24]
  for (const [x, y] of [
    [-3, 1],
    [-1, 1],
    [3, 1],
    [-3, -0.2],
    [3, -1],
  ] as const)
    expect(await at(x, y)).not.toEqual(background)
  expect(await at(-0.7, -1)).toEqual([0, 255, 255])
  expect(await at(0.7, -1.3)).toEqual([255, expect.toSatisfy(green => green < 60), 0])
  const memory = await page.evaluate(
    () => (window.sample.runtime.dispose(), window.sample.runtime.renderer.info.memory),
  )
  expect(memory.geometries).toBe(0)
})

test('orbiting, automatic fit and a resized window', async () => {
  const objectList = [{ geometry: { width: 40, height: 40, depth: 40 }, position: { x: 500 } }]
  await show(
    {
      sceneConfig: { controls: { enableDamping: false }, renderLoop: { scheduleMode: 'demand' } },
      objectList,
    },
    { autoFitCamera: true },
  )
  expect([await colorAt(), await colorAt(0.5, 0.99)]).toEqual([
    [255, 255, 255],
    [0, 0, 0],
  ])
  const before = await eye()
  await page.mouse.move(100, 90)
  await page.mouse.down()
  await page.mouse.move(150, 90)
  await page.mouse.up()
  expect((await eye()).x).toBeLessThan(before.x - 10)
  expect(await colorAt()).toEqual([255, 255, 255])

  await show({ sceneConfig: { camera: { type: 'ortho', zoom: 2 } } })
  await page.setViewport({ width: 400, height: 100 })
  const view = () =>
    page.evaluate(({ camera, renderer } = window.sample.runtime) => ({
      ...camera.toJSON().object,
      width: renderer.domElement.width,
    }))
  await expect.poll(view).toMatchObject({ width: 400, top: 50, right: 200, zoom: 2 })
})

test('flying', async () => {
  await show({ sceneConfig: { controls: { type: 'fly' } } })
  await page.keyboard.down('w')
  await expect.poll(async () => (await eye()).z).toBeLessThan(4)
})

test.each([
  ['alone', {}, {}],
  ['on a rig, with smoothed look', { attachTo: 'me' }, { lookSmoothing: 1 }],
])('walking %s', async (_name, camera, controls) => {
  const slab = (height: number, fields: object) => ({
    geometry: { width: 900, height, depth: 900 },
    ...fields,
  })
  await show({
    sceneConfig: { camera, controls: { type: 'firstPerson', ...controls }, lights: [] },
    objectList: [
      slab(1, { position: { y: -0.5 } }),
      slab(1, { position: { y: 0, z: -449 } }),
      slab(1, { position: { y: 1 }, visible: false }),
      slab(0.2, { position: { y: 2.7 }, name: 'ceiling' }),
      {
        refName: 'me',
        position: { x: 'attachTo' in camera ? 0 : 50, z: 5 },
        subScene: [{ position: { y: 1 } }],
      },
    ],
  })
  await expect.poll(eye).toMatchObject({ y: expect.closeTo(1.6), z: 5 })
  await page.keyboard.down('w')
  await expect.poll(async () => (await eye()).y).toBeCloseTo(2.1)
  await page.evaluate(() => dispatchEvent(new Event('blur')))
  const stopped = await eye()
  await frames(3)
  expect(await eye()).toEqual(stopped)

  await page.mouse.click(100, 90)
  await page.waitForFunction(() => document.pointerLockElement)
  let x = 100
  await expect
    .poll(async () => (await page.mouse.move((x += 20), 90), Math.abs((await eye()).turn)))
    .toBeGreaterThan(0.03)
})

test.each(['orbit', 'fly', 'firstPerson'])(
  'a disposed scene with %s controls leaves no listener and no frame',
  async type => {
    const session = await page.createCDPSession()
    const listeners = async () => {
      const counts = ['window', 'document', 'document.querySelector("canvas")'].map(async expression => {
        const { result } = await session.send('Runtime.evaluate', { expression })
        const { listeners } = await session.send('DOMDebugger.getEventListeners', {
          objectId: result.objectId!,
        })
        return listeners.map(listener => listener.type)
      })
      return (await Promise.all(counts)).flat()
    }
    const before = await listeners()
    await show({ sceneConfig: { controls: { type, listenToKeyEvents: true, lookSmoothing: 1 } } })
    expect(await listeners()).not.toEqual(before)
    const request = await page.evaluate(
      ({ dispose, start, renderLoop } = window.sample.runtime) => (
        dispose(),
        start(),
        renderLoop.getAnimationFrameId()
      ),
    )
    expect([request, await listeners()]).toEqual([null, before])
  },
)

test('panoramas, cubes in every layout and HDR light', async () => {
  const FACES = [
    [255, 0, 0],
    [0, 255, 0],
    [0, 0, 255],
    [255, 255, 0],
    [0, 255, 255],
    [255, 0, 255],
  ]
  const picture = (columns: number, cells: number[]) =>
    page.evaluate(
      (columns, colors) => {
        const canvas = Object.assign(document.createElement('canvas'), {
          width: columns * 8,
          height: (colors.length / columns) * 8,
        })
        const context = canvas.getContext('2d')!
        for (const [cell, color] of colors.entries()) {
          context.fillStyle = `rgb(${color})`
          context.fillRect((cell % columns) * 8, Math.floor(cell / columns) * 8, 8, 8)
        }
        return canvas.toDataURL()
      },
      columns,
      cells.map(face => FACES[face] ?? [0, 0, 0]),
    )
  const lookAround = () =>
    page.evaluate(({ runtime, colorAt } = window.sample) =>
      // seen from inside, the library mirrors a cube along x
      [
        [-1, 0, 0],
        [1, 0, 0],
        [0, 1, 0],
        [0, -1, 0],
        [0, 0, 1],
        [0, 0, -1],
      ].map(([x, y, z]) => {
        runtime.camera.position.set(0, 0, 0)
        runtime.camera.lookAt(x!, y!, z!)
        return colorAt(runtime)
      }),
    )
  const showBackdrop = (scene: object, objectList: object[] = []) =>
    show({ sceneConfig: { scene, lights: [], renderLoop: { scheduleMode: 'demand' } }, objectList })
  const inOrder = [0, 1, 2, 3, 4, 5]
  for (const cube of [
    { urls: await Promise.all(inOrder.map(face => picture(1, [face]))) },
    { layout: 'cross-h', url: await picture(4, [-1, 2, -1, -1, 1, 4, 0, 5, -1, 3, -1, -1]) },
    { layout: 'strip-h', url: await picture(6, inOrder) },
    { layout: 'strip-vertical', url: await picture(1, inOrder) },
  ]) {
    await showBackdrop({ background: { type: 'cube', ...cube } })
    expect(await lookAround()).toEqual(FACES)
  }
  await showBackdrop({ background: { type: 'equirect', url: await picture(2, [0, 0, 2, 2]) } })
  expect((await lookAround()).slice(2, 4)).toEqual([FACES[0], FACES[2]])

  const header = '#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 32 +X 64\n'
  writeFileSync(
    join(scene.site.webRoot, 'green.hdr'),
    Buffer.concat([Buffer.from(header), Buffer.alloc(64 * 32 * 4, Buffer.of(0, 128, 0, 129))]),
  )
  await showBackdrop({ environment: { type: 'equirect-hdr', url: '/green.hdr' } }, [
    { material: { type: 'standard' } },
  ])
  expect(await colorAt()).toEqual([0, expect.toSatisfy(green => green > 150), 0])

  const failure = await page.evaluate(async () => {
    const heard: string[] = []
    const loading = window.sample.engine.createJsonScene(
      { sceneConfig: { scene: { background: { type: 'equirect', url: '/missing.png' } } } },
      {
        pluginHost: {
          bindLifecycleBus: bus => bus.on('load:onError', { handler: ({ phase }) => heard.push(phase) }),
        },
      },
    )
    return [await loading.catch(error => error.message), ...heard]
  })
  expect(failure).toEqual(['sceneBackdropResolver: failed to load /missing.png', 'load:onError'])
})

test('the page tells of what is loading', async () => {
  const statuses = await page.evaluate(() => {
    const manager = window.sample.engine.sharedLoadingManager
    const steps = [
      ['itemStart', 'a%20b.png#x'],
      ['itemStart', 'x/chair.glb?v=2'],
      ['itemEnd', 'x/chair.glb?v=2'],
      ['itemError', 'a%'],
      ['itemEnd', 'a'],
    ] as const
    return steps.map(
      ([step, url]) => (manager[step](url), document.getElementById('progressBar')!.textContent),
    )
  })
  expect([...new Set(statuses)]).toEqual([
    'Loading: a b.png',
    'Loading, please wait... 50.00%  (1/2), current: chair.glb',
    'Load error: a%',
    'Load complete!',
  ])
})
