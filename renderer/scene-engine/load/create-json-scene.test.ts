/*
 * Tests whole loads through the complete entry point: the order of the announced stages, what the
 * load that doesn't wait leaves out, the asset base, repeated deploys and lights read by revision.
 * The first test records events on the lifecycle bus through `listener`; the others compare
 * outlines, warnings or values caught in a hook.
 */
import { normalizeAssetUrl } from '#renderer/scene-engine/assets/asset-urls'
import { box, catchWarnings, outline } from '#renderer/scene-engine/basics/test-scenes'
import {
  createJsonScene,
  createJsonSceneSimple,
  deployJsonScene,
  getObjectByHalvixId,
  LOAD_EVENTS,
  normalizeSceneForLoad,
  TEARDOWN_EVENTS,
} from '#renderer/scene-engine/complete/index'
import { Group } from 'three'
import { expect, test } from 'vitest'
import type { LifecycleBus } from './lifecycle-bus.ts'

/**
 * Makes load options that record each load and teardown event. With `failAt` the handler throws at
 * that phase, but only after recording it, so the failing stage is in the list too.
 */
function listener(failAt?: string) {
  const heard: string[] = []
  const bindLifecycleBus = (bus: LifecycleBus) => {
    for (const name of Object.values({ ...LOAD_EVENTS, ...TEARDOWN_EVENTS }))
      bus.on(name, {
        priority: 5,
        handler({ phase }) {
          // Keeps the part after the colon: "load:onSceneReady" is recorded as "onSceneReady".
          heard.push(phase.split(':')[1]!)
          if (phase === failAt) throw new Error(phase)
        },
      })
  }
  // The host's own `onSceneReady` option records "option", which shows its turn: after the bus
  // handler of priority 5.
  return { heard, pluginHost: { bindLifecycleBus }, onSceneReady: () => void heard.push('option') }
}

test('each load announces its stages in order', async () => {
  const [waiting, simple, failing] = [listener(), listener(), listener('load:beforeDeploy')]
  ;(await createJsonScene({ objectList: [box('a')] }, waiting)).dispose()
  createJsonSceneSimple({ objectList: [box('a')] }, simple).dispose()
  // This load is never disposed, so its list ends with `onError` and has no teardown events.
  await expect(createJsonScene({}, failing)).rejects.toThrow('load:beforeDeploy')
  // Shared by the load that succeeds and the one that fails, as the failure comes at the last of
  // these stages.
  const start = 'beforeCancel beforeNormalize afterNormalize beforeRuntime onRuntimeReady beforeDeploy'
  const end = 'onSceneReady option beforeDispose onDisposed'
  expect(waiting.heard.join(' ')).toBe(`${start} onDeployProgress afterDeploy afterCameraFit ${end}`)
  // The load that doesn't wait announces just three stages of its own; the teardown events are the
  // same.
  expect(simple.heard.join(' ')).toBe(`afterNormalize onRuntimeReady ${end}`)
  expect(failing.heard.join(' ')).toBe(`${start} onError`)
})

test('the last progress report comes before the scene is ready', async () => {
  const reports: unknown[] = []
  await createJsonScene(
    { objectList: ['a', 'b', 'c'].map(id => box(id)) },
    { onDeployProgress: ({ deploy }) => reports.push(deploy) },
  )
  // Reports that follow each other too quickly are held back and replaced by later ones, so their
  // number isn't fixed. Only the last is checked: it must have been flushed before the load
  // resolved.
  expect(reports.at(-1)).toEqual({ done: 3, total: 3, id: 'deploy-2-2', jobPhase: 2 })
})

test("the load that doesn't wait skips what needs waiting, or refuses it when strict", () => {
  const warnings = catchWarnings()
  const document = {
    sceneConfig: { scene: { background: { type: 'equirect', url: 'a.png' } } },
    objectList: [box('a')],
  }
  // The box is built although the background is skipped, and the hook's promise is not awaited but
  // warned about.
  expect(outline(createJsonSceneSimple(document, { onSceneReady: async () => {} }).scene)).toBe('a')
  expect(warnings).toEqual([
    '[createJsonSceneSimple] skipped async background/environment',
    '[createJsonSceneSimple] load:onSceneReady returned Promise; use createJsonScene to await async hooks',
  ])
  expect(() => createJsonSceneSimple(document, { strict: true })).toThrow('requires async loading')
})

test('overlapping loads leave the asset base as they found it', async () => {
  const seen: string[] = []
  // Called while a load has its asset base installed, so it sees the base in force at that moment.
  const onRuntimeReady = () => seen.push(normalizeAssetUrl('/assets//a.png'))
  await Promise.all(['/one/', '/two'].map(assetsBase => createJsonScene({}, { assetsBase, onRuntimeReady })))
  // The load started last sets the base, which turns "/assets//a.png" into "/two/a.png". Once both
  // are done the path comes back unchanged, so neither override has stayed behind.
  expect([seen.at(-1), normalizeAssetUrl('/assets/a.png')]).toEqual(['/two/a.png', '/assets/a.png'])
})

test("a second deploy replaces the first, and without a reset keeps the host's own objects", async () => {
  const runtime = await createJsonScene({ sceneConfig: { helpers: { grid: {} } }, objectList: [box('a')] })
  expect(outline(runtime.scene)).toBe('GridHelper a')
  runtime.scene.add(new Group())
  // The grid came from the first deploy and goes with it; the group was added by the host and
  // stays.
  await deployJsonScene(runtime, normalizeSceneForLoad({ objectList: [box('b')] }), { resetScene: false })
  expect(outline(runtime.scene)).toBe('Group b')
  // Takes a bare scene instead of a runtime, and without `resetScene: false` the host's group goes
  // as well.
  await deployJsonScene(runtime.scene, normalizeSceneForLoad({ objectList: [box('c')] }))
  // The scene has four children, of which `outline` shows only `c`.
  expect([outline(runtime.scene), runtime.scene.children.length]).toEqual(['c', 4])
})

test('reads a light by the revision that the document declares', async () => {
  const warnings = catchWarnings()
  const lights = [{ id: 'lamp', type: 'point', intensity: 2800, unit: 'candela' }]
  const { scene } = await createJsonScene({ sceneConfig: { threeRevision: 'r150', lights } })
  // `closeTo` compares to two decimals by default, so a value within 0.005 of 0.1 passes.
  expect(getObjectByHalvixId('lamp', scene)).toMatchObject({ intensity: expect.closeTo(0.1) })
  expect(warnings).toEqual([expect.stringContaining('differs'), expect.stringContaining('r179 to r184')])
})
