/*
 * Times the scene engine under heavy contents: a frame over many objects, a step of a large point
 * cloud and the loading of a big model. The first two run in this process without drawing, and a
 * helper lets both sides take turns on the same scene. The model is loaded in a browser page, from
 * a file generated into the folder that page is served from. The results are medians over the same
 * number of rounds.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Document, NodeIO } from '@gltf-transform/core'
import type { BufferAttribute, Points } from 'three'
import { clipSteps, followSteps } from '#renderer/scene-engine/runtime/frame-steps'
import { openTestPage } from '#tests/support/test-page'
import { median, type Comparison } from './comparison.ts'

const ROUNDS = 15
const FRAME_SECONDS = 0.016

/** Imported late: it adds its rows to the tables of the engine that the other comparisons measure. */
const loadCompleteEngine = () => import('#renderer/scene-engine/complete/index')

export async function compareSceneFrame(): Promise<Comparison> {
  const { createJsonScene, updateSceneMotion } = await loadCompleteEngine()
  // Every hundredth box rotates, so 100 of the 10,000 are animated. For the others the condition
  // is false, and spreading false adds nothing.
  const objectList = Array.from({ length: 10_000 }, (_, x) => ({
    ...{ objType: 'box', position: { x } },
    ...(x % 100 === 0 && { animations: [{ type: 'rotate', speed: 1 }] }),
  }))
  const { scene, camera, dispose } = await createJsonScene({ objectList })
  const [ours, bare] = alternate(
    () => {
      // Motion and clips come first, and the steps that take the camera follow, so these work on
      // the scene as already moved for this frame.
      updateSceneMotion(scene, FRAME_SECONDS)
      for (const step of clipSteps) step(scene, FRAME_SECONDS)
      for (const step of followSteps) step(scene, camera)
    },
    () => scene.updateMatrixWorld(),
  )
  dispose()
  return { name: 'Frame of 10,000 objects, before it is drawn', unit: 'ms', ours, bare, goal: 'at most 3' }
}

export async function compareScenePoints(): Promise<Comparison> {
  const { createJsonScene, getObjectByHalvixId } = await loadCompleteEngine()
  const cloud = { objType: 'points', halvixId: 'cloud', count: 500_000, motion: 'drift' }
  const { scene, runtimeContext, dispose } = await createJsonScene({ objectList: [cloud] })
  const points = getObjectByHalvixId('cloud', scene) as Points
  const { array } = points.geometry.getAttribute('position') as BufferAttribute
  // A copy, because the loop below writes into the array itself. Working from the copy, the
  // offsets replace each other instead of adding up.
  const start = array.slice()
  const phases = new Float32Array(cloud.count)
  const [x, y, z, length] = [0, 1, 0, 100]
  let elapsed = 0
  const [ours, bare] = alternate(
    () => runtimeContext.pointsMotion!.updatePointsMotion(FRAME_SECONDS),
    () => {
      elapsed += FRAME_SECONDS
      for (let point = 0, at = 0; point < phases.length; point++, at += 3) {
        // The phases are all zero here but are still read for each point, so the loop does the
        // work of points with different ones.
        const travelled = elapsed + phases[point]!
        // Wraps the way travelled into the range from -50 up to, but not including, 50. For 130
        // the floor is 1, so 130 - 1.5 × 100 = -20; at 150 it starts over at -50.
        const offset = travelled - (Math.floor(travelled / length) + 0.5) * length
        array[at] = start[at]! + x * offset
        array[at + 1] = start[at + 1]! + y * offset
        array[at + 2] = start[at + 2]! + z * offset
      }
    },
  )
  dispose()
  return { name: 'Step of 500,000 drifting points', unit: 'ms', ours, bare, goal: 'at most 1.5' }
}

export async function compareSceneModel(): Promise<Comparison> {
  await using site = await openTestPage('scene')
  // Written before the visit, so the file is in place when the page asks for it.
  writeFileSync(join(site.webRoot, 'large.glb'), await largeModel())
  const page = await site.visit()
  await page.waitForFunction(() => window.sample)
  // This function runs in the page and cannot see the constants here, which is why the number of
  // rounds is passed in.
  const times = await page.evaluate(async rounds => {
    const { engine, GLTFLoader } = window.sample
    const ways = {
      ours: () =>
        engine.createJsonScene({ objectList: [{ objType: 'externalModel', modelPath: '/large.glb' }] }),
      bare: () => new GLTFLoader().loadAsync('/large.glb'),
    }
    const times = { ours: [] as number[], bare: [] as number[] }
    // The two ways alternate, and each load is awaited, so they share the page's conditions
    // without overlapping.
    for (let round = 0; round < rounds; round++)
      for (const way of ['ours', 'bare'] as const) {
        const start = performance.now()
        await ways[way]()
        times[way].push(performance.now() - start)
      }
    return times
  }, ROUNDS)
  const [ours, bare] = [median(times.ours), median(times.bare)]
  return { name: 'Model of 20 MB in a scene', unit: 'ms', ours, bare, goal: 'at most 1.3' }
}

function largeModel() {
  const document = new Document()
  // Five million floats of 4 bytes make the 20 MB. The values merely repeat from 0 to 96, as only
  // the amount matters.
  const vertices = new Float32Array(20_000_000 / 4).map((_, index) => index % 97)
  const buffer = document.createBuffer()
  // A triangle takes 9 floats, three corners of three coordinates. Cutting off the remainder of 5
  // leaves 4,999,995 floats, or 555,555 whole triangles.
  const positions = document
    .createAccessor()
    .setType('VEC3')
    .setArray(vertices.slice(0, vertices.length - (vertices.length % 9)))
    .setBuffer(buffer)
  const mesh = document
    .createMesh()
    .addPrimitive(document.createPrimitive().setAttribute('POSITION', positions))
  document.createScene().addChild(document.createNode().setMesh(mesh))
  return new NodeIO().writeBinary(document)
}

/**
 * Both functions must be synchronous, since a promise would not be awaited and only its creation
 * timed. Running them in turn within a round spreads any slowdown of the machine over both. The
 * medians come back in the order of the arguments.
 */
function alternate(ours: () => void, bare: () => void) {
  const times = [ours, bare].map(run => ({ run, taken: [] as number[] }))
  for (let round = 0; round < ROUNDS; round++)
    for (const { run, taken } of times) {
      const start = performance.now()
      run()
      taken.push(performance.now() - start)
    }
  return times.map(({ taken }) => median(taken)) as [number, number]
}
