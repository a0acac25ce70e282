/*
 * Loads external 3D models into a scene in a browser page and checks them mostly by the colour
 * drawn at chosen world positions. Before the tests run, model files and a decoder are put under
 * the web root of the site; some tests add cut files, pictures or archives of their own. A test
 * builds its scene from `model` records, awaits `show`, and then samples the picture through
 * `hueAt` or reads the live scene with `page.evaluate`. Where a test expects complaints, it
 * compares the whole list.
 */
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { strToU8, zipSync, type Zippable } from 'fflate'
import { beforeAll, expect, test } from 'vitest'
import { drawPicture } from '#tests/support/picture-desk'
import { writeModelFiles } from './model-files.ts'
import { useScenePage } from './scene-page.ts'

const scene = useScenePage()
const { show, colorAt, takeComplaints } = scene

/**
 * The name may hold folders, as in `painted/maps/albedo.png`. Joining `..` to the full path gives
 * the parent folder, which is made first because `writeFileSync` fails without it.
 */
const write = (name: string, content: Uint8Array) => {
  mkdirSync(join(scene.site.webRoot, name, '..'), { recursive: true })
  writeFileSync(join(scene.site.webRoot, name), content)
}
const json = (value: unknown) => strToU8(JSON.stringify(value))
const writeArchive = (name: string, files: Zippable) => write(name, zipSync(files))

beforeAll(async () => {
  const { webRoot } = scene.site
  await writeModelFiles(webRoot)
  mkdirSync(join(webRoot, 'draco'))
  const decoder = 'draco/draco_decoder.js'
  // The source path is relative, so the tests have to run from the folder that holds node_modules.
  cpSync(join('node_modules/three/examples/jsm/libs', decoder), join(webRoot, decoder))
})

/** Ten units wide, and lit so that every face shows its colour. */
const view = {
  camera: { type: 'ortho', top: 2.8125, bottom: -2.8125, position: { z: 20 } },
  controls: { enabled: false },
  lights: [{ type: 'ambient', intensity: 3 }],
}
/**
 * The path doubles as the id. `fields` comes last and replaces values whole, so a `position` given
 * there drops `x`. Two records with the same path need ids of their own, as 'table' has below.
 */
const model = (modelPath: string, x: number, fields = {}) => ({
  ...{ objType: 'externalModel', halvixId: modelPath, modelPath: `/${modelPath}` },
  ...{ position: { x }, animationMode: 'basic', ...fields },
})
/**
 * Turns a world position into a fraction of the picture, so x = -4.2 becomes 0.08, and the colour
 * there into flags for red, green and blue. A channel counts when it is above half of the
 * strongest one, which itself must exceed 50. Shading therefore matters little: 200, 40, 30 gives
 * '100', an even grey of 120 gives '111', and near-black gives '000'.
 */
const hueAt = async (x: number, y = 0) => {
  const [red = 0, green = 0, blue = 0] = await colorAt(0.5 + x / 10, 0.5 + y / 5.625)
  const most = Math.max(red, green, blue)
  return [red, green, blue].map(channel => Number(channel > most / 2 && most > 50)).join('')
}

test('models of every format are drawn, and freed', async () => {
  // The order of the keys is also the order from left to right, from glb at x = -4.2 to json at x
  // = 3.
  const files = { glb: '001', obj: '010', stl: '111', ply: '111', usdz: '100', fbx: '111', json: '100' }
  const names = Object.keys(files)
  await show({
    sceneConfig: view,
    objectList: [
      ...names.map((type, index) =>
        model(`cube.${type}`, index * 1.2 - 4.2, type === 'json' ? { modelFileType: 'Three' } : {}),
      ),
      model('draco.glb', 4.2),
    ],
  })
  const hues = []
  // Index 7 stands for draco.glb, since 7 * 1.2 - 4.2 = 4.2.
  for (const index of [...names.keys(), 7]) hues.push(await hueAt(index * 1.2 - 4.2))
  expect(hues).toEqual([...Object.values(files), '001'])
  // No argument is passed, so the default `window.sample` is resolved inside the page, where it
  // exists. The geometry count is read after `dispose`, when zero means that the renderer holds
  // none any more.
  const left = await scene.page.evaluate(({ engine, runtime } = window.sample) => {
    const smuggled = engine.getObjectByHalvixId('smuggled', runtime.scene)
    runtime.dispose()
    return [smuggled, runtime.renderer.info.memory.geometries]
  })
  expect(left).toEqual([null, 0])
})

test('models stand upright and in their own size, wherever their record puts them', async () => {
  await show({
    sceneConfig: view,
    objectList: [model('board.fbx', -2), model('pillar.usd', 2, { scale: { x: 2 } })],
  })
  const seen = []
  // The points bracket each outline. The board must reach above 1.3 but not 1 unit to its left, so
  // one lying on its side fails. The pillar, doubled in x, must end between 0.8 and 1.3 to the
  // right and between 1.3 and 1.8 at the top.
  for (const [x, y] of [
    [-2, 1.3],
    [-3, 0],
    [2, 1.3],
    [2.8, 0],
    [3.3, 0],
    [2, 1.8],
  ] as const)
    seen.push(await hueAt(x, y))
  expect(seen).toEqual(['111', '000', '111', '111', '000', '000'])
  expect(takeComplaints()).toEqual([expect.stringContaining('Z-UP')])
})

test('a new look shows on models of every format, and is still there after an export', async () => {
  const types = ['glb', 'obj', 'stl', 'ply', 'usdz', 'fbx']
  const place = (index: number) => index * 1.4 - 3.5
  await show({
    sceneConfig: view,
    objectList: types.map((type, index) => model(`cube.${type}`, place(index))),
  })
  const exported = await scene.page.evaluate(async types => {
    const { engine, runtime } = window.sample
    const context = engine.createCommandContext(runtime)
    const descriptor = { objType: 'box', position: { y: 1.5 }, material: { color: 'red' } }
    // The box goes in under cube.glb before that model is repainted, so its red at y = 1.5 shows
    // that the patch doesn't spread to added children.
    await engine.executeSceneCommand(context, { op: 'object.add', args: { descriptor, parent: 'cube.glb' } })
    for (const type of types) {
      const partial = { color: 'yellow', textureUrl: '', metalness: 0 }
      const args = { id: `cube.${type}`, partial }
      const { error } = await engine.executeSceneCommand(context, { op: 'material.patch', args })
      // A command reports failure in its result. Throwing inside the page rejects the `evaluate`
      // promise, which fails the test.
      if (error) throw new Error(error)
    }
    return (await engine.executeSceneCommand(context, { op: 'scene.export' })).data!.json
  }, types)
  const hues = async () => [
    await hueAt(place(0), 1.5),
    ...(await Promise.all(types.map((_type, index) => hueAt(place(index))))),
  ]
  const painted = ['100', ...types.map(() => '110')]
  expect(await hues()).toEqual(painted)
  // Only `sceneConfig` is replaced, so that the same camera and light apply and the sample points
  // still fit.
  await show({ ...(exported as object), sceneConfig: view })
  expect(await hues()).toEqual(painted)
})

test('what can’t be read is logged, and the load ends', async () => {
  const whole = readFileSync(join(scene.site.webRoot, 'cube.glb'))
  write('cut.glb', whole.subarray(0, 900))
  write('named-wrongly.stl', strToU8('hello'))
  // The bad records share x = 0 and the good one stands apart at x = 2, so its blue shows that
  // failures beside it don't stop a load.
  await show({
    sceneConfig: view,
    objectList: [
      ...['missing.glb', 'cut.glb', 'named-wrongly.stl', 'cube.dae'].map(name => model(name, 0)),
      model('cube.glb', 2),
    ],
  })
  expect(await hueAt(2)).toBe('001')
  // Sorted, because the loads may fail in any order; the expected list has to be kept in sorted
  // order too.
  expect(takeComplaints().sort()).toEqual([
    expect.stringMatching(/deploy-3-3 .*\[loadGltf\] load failed: http/),
    expect.stringContaining('cut.glb'),
    expect.stringContaining('E_MESH_IMPORT_PARSE_FAILED'),
    expect.stringContaining('E_EXTERNAL_MODEL_UNSUPPORTED: unsupported external model type "dae"'),
  ])
})

test('an OBJ model finds its pictures beside it, and keeps its colour where they are lost', async () => {
  const cube = readFileSync(join(scene.site.webRoot, 'cube.obj'))
  write('painted/cube.obj', cube)
  write('faded/cube.obj', cube)
  write('painted/cube.mtl', readFileSync(join(scene.site.webRoot, 'cube.mtl')))
  // `Kd 1 0 0` is a red diffuse colour, which has to remain when the picture named by `map_Kd`
  // can't be found.
  write('faded/cube.mtl', strToU8('newmtl skin\nKd 1 0 0\nmap_Kd gone.png\n'))
  write('painted/maps/albedo.png', drawPicture('color=yellow:s=8x8'))
  write('painted/skin.png', drawPicture('color=cyan:s=8x8'))
  const looks = { color: '#ffffff', metalness: 0 }
  // The first picture isn't there, so cyan appears only if the second is tried as well.
  const maps = { map: { urls: ['gone.png', 'skin.png'] } }
  await show({
    sceneConfig: view,
    objectList: [
      model('faded/cube.obj', 0),
      model('painted/cube.obj', -2, { material: looks, mapsFolderFallback: 'Map' }),
      model('painted/cube.obj', 2, { halvixId: 'table', material: looks, maps }),
    ],
  })
  await expect.poll(() => hueAt(0)).toBe('100')
  await expect.poll(() => hueAt(-2)).toBe('110')
  await expect.poll(() => hueAt(2)).toBe('011')
})

test('a model in a group follows its graph, and one in the hand follows the walker', async () => {
  // Setting `go` leads from rest to up, and the end of the clip leads from up to high. With `loop:
  // false` the clip does end; a looping one would leave the graph in up.
  const animationGraph = {
    states: { rest: { clips: [] }, up: { clips: [{ name: 'rise', loop: false }] }, high: { clips: [] } },
    parameters: { go: { type: 'bool' } },
    transitions: [
      { from: 'rest', to: 'up', when: { param: 'go', eq: true } },
      { from: 'up', to: 'high', when: { event: 'clipFinished' } },
    ],
  }
  const lift = {
    ...{ objType: 'externalModel', halvixId: 'lift', modelPath: '/cube.glb', animationGraph },
    subScene: [{ objType: 'box', halvixId: 'load' }],
  }
  const hand = { attachTo: ' Camera ', viewModelMaxSize: 0.2, position: { x: 0.3, z: -1 } }
  await show({
    sceneConfig: { camera: { position: { z: 9 } }, controls: { type: 'firstPerson' } },
    objectList: [
      { objType: 'group', halvixId: 'shaft', position: { x: 3 }, subScene: [lift] },
      { ...model('cube.glb', 0), ...hand, name: 'torch' },
    ],
  })
  const state = () =>
    scene.page.evaluate(({ engine, runtime } = window.sample) => {
      const { animationStateMachine: machines } = engine.completeContext(runtime.scene)
      machines.setAnimationParameter('lift', 'go', true)
      const torch = runtime.scene.getObjectByName('torch_pivot')!
      // `getWorldPosition` writes into the vector it is given, so it gets a clone; otherwise
      // reading the torch would move it. In camera space the result stays at 0.3, 0, -1 however
      // far the walker has gone.
      const { x, y, z } = runtime.camera.worldToLocal(torch.getWorldPosition(torch.position.clone()))
      const shaft = engine.getObjectByHalvixId('lift', runtime.scene)!.parent
      return {
        graph: machines.getAnimationStateMachine('lift')?.state,
        isInGroup: shaft === engine.getObjectByHalvixId('shaft', runtime.scene),
        carries: engine.getObjectByHalvixId('load', runtime.scene)?.parent?.userData.objJson.halvixId,
        torch: [x, y, z].map(axis => Math.round(axis * 100) / 100),
        walked: runtime.camera.position.z < 8,
      }
    })
  // The key stays down during the polling: the camera starts at z = 9 and has to get below 8.
  await scene.page.keyboard.down('w')
  await expect
    .poll(state)
    .toEqual({ graph: 'high', isInGroup: true, carries: 'lift', torch: [0.3, 0, -1], walked: true })
  const torches = await scene.page.evaluate(async ({ engine, runtime } = window.sample) => {
    // A rebuild that kept the old pivot would give 2, and a removal that forgot it would leave 1.
    const torches = () => runtime.scene.children.filter(({ name }) => name === 'torch_pivot').length
    const rebuilding = { scene: runtime.scene, autoRedeploy: true }
    await engine.patchObjectAsync('cube.glb', { objType: 'externalModel' }, rebuilding)
    const rebuilt = torches()
    engine.removeObjectById(runtime.scene, 'cube.glb')
    return [rebuilt, torches()]
  })
  expect(torches).toEqual([1, 0])
})

test('an archive brings its model and picture; archives nest three deep, and never in themselves', async () => {
  // Positions inside the archive add to the house's own x = 2, so the cube at -1 is sampled at 1
  // and the painted object at 3.
  writeArchive('house.hvz', {
    'scene.json': json({
      assetLibrary: [{ id: 'paint', url: 'pack://paint.png' }],
      objectList: [
        model('', -1, { modelPath: 'pack://cube.glb', halvixId: 'inner' }),
        { material: { textureUrl: 'lib://paint' }, position: { x: 1 } },
      ],
    }),
    'cube.glb': readFileSync(join(scene.site.webRoot, 'cube.glb')),
    'paint.png': drawPicture('color=yellow:s=8x8'),
  })
  // Each archive holds a box and a link to the next. The fourth is refused at the depth limit of
  // 3, so its box must be absent, and it doesn't matter that nest5.hvz is never written.
  for (const level of [1, 2, 3, 4]) {
    const box = { halvixId: `level${level}`, objType: 'box' }
    writeArchive(`nest${level}.hvz`, {
      'scene.json': json({ objectList: [box, model(`nest${level + 1}.hvz`, 0)] }),
    })
  }
  writeArchive('self.hvz', { 'scene.json': json({ objectList: [model('self.hvz', 0)] }) })
  await show({
    sceneConfig: view,
    objectList: [model('house.hvz', 2), model('nest1.hvz', -3), model('self.hvz', 0)],
  })
  await expect.poll(async () => [await hueAt(1), await hueAt(3)]).toEqual(['001', '110'])
  const levels = await scene.page.evaluate(({ engine, runtime } = window.sample) =>
    [1, 2, 3, 4].map(level => engine.getObjectByHalvixId(`level${level}`, runtime.scene) !== null),
  )
  expect(levels).toEqual([true, true, true, false])
  expect(takeComplaints().sort()).toEqual([
    '[archive] maxArchiveDepth reached (3): /nest4.hvz',
    '[archive] recursive archive reference detected: /self.hvz',
  ])
})
