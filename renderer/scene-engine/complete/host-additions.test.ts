/*
 * Exercises what a host program can plug into or reach in the scene engine: builders of its own,
 * shader and plane motion, event bindings, scheduled deploys, domains and models in three's own
 * format. Most tests create a small scene through the public index and then check its outline or
 * what their callbacks have recorded. The registrations take no scene, so each test uses names of
 * its own.
 */
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { box, catchWarnings, outline } from '#renderer/scene-engine/basics/test-scenes'
import {
  buildPhasedDeployJobs,
  resolveDeploySchedulerConfig,
} from '#renderer/scene-engine/deploy/deploy-jobs'
import { createControls, type SceneControls } from '#renderer/scene-engine/runtime/controls'
import { Mesh, MeshBasicMaterial, Object3D, PerspectiveCamera, ShaderMaterial, Texture } from 'three'
import { expect, onTestFinished, test, vi } from 'vitest'
import { cancelActiveDeployScheduler, runDeployJobsScheduled } from './deploy/deploy-scheduler.ts'
import { applyDomainModelList } from './domains/domain-models.ts'
import { parentQualifiedId, isTopLevelDomainKey, qualifiedIdLeaf } from './domains/qualified-ids.ts'
import { addBinding, clearBindingsForScene, getBindings, removeBinding } from './events/event-bindings.ts'
import {
  addObjectFromDescriptor,
  completeContext,
  createJsonScene,
  registerControlsBuilder,
  registerDomains,
  registerGroupChildInterceptor,
  registerParticleEmitterProvider,
  registerShaderMotionPreset,
  setupPlaneScrollMotion,
  wrapNativeSceneJson,
} from './index.ts'
import { loadNativeObjectModel } from './native/native-json.ts'

test('a host can build the children of groups, emitters and controls', async () => {
  // Returning true claims the child: the outline below has a bare Object3D in place of the box
  // 'own', while 'a' is still built as usual.
  registerGroupChildInterceptor((group, { halvixId }) => halvixId === 'own' && !!group.add(new Object3D()))
  // Registered as 'Smoke' and asked for as ' smoke ', so case and outer spaces mustn't matter. A
  // camera is used because its type is easy to spot in the outline.
  registerParticleEmitterProvider('Smoke', (_record, parent) => parent.add(new PerspectiveCamera()))
  const { scene } = await createJsonScene({
    objectList: [
      { halvixId: 'g', subScene: [box('own'), box('a')] },
      { objType: 'particleEmitter', provider: ' smoke ' },
    ],
  })
  expect(outline(scene)).toBe('g(Object3D a) PerspectiveCamera')
  // The parent is given by its id, and the outline then shows 'b' inside 'a', not at the top of
  // the scene.
  expect(addObjectFromDescriptor(scene, box('b'), { parent: 'a' })).toMatchObject({ ok: true, halvixId: 'b' })
  expect(outline(scene)).toBe('g(Object3D a(b)) PerspectiveCamera')

  const rail: SceneControls = { enabled: true, update() {} }
  registerControlsBuilder('rail', () => rail)
  // The bare object can pass for an element because this builder ignores its arguments.
  expect(createControls(new PerspectiveCamera(), {} as HTMLElement, { type: ' rail ' }, {})).toBe(rail)
})

test('a host can move its own shaders and planes', async () => {
  const { scene } = await createJsonScene({})
  const { shaderMotion, planeScrollMotion } = completeContext(scene)
  // Updates and disposal share one list, so that their order is checked too.
  const seen: unknown[] = []
  registerShaderMotionPreset('waves', {
    updateUniforms: (_material, { elapsed }) => seen.push(elapsed),
    dispose: () => seen.push('gone'),
  })
  const water = new Mesh(undefined, new ShaderMaterial())
  scene.add(water)
  shaderMotion.trackShaderMaterial(water.material, 'waves', water)
  shaderMotion.updateShaderMotion(0.5)
  // Taking the mesh out of the scene is enough to dispose of its motion; no further update is
  // needed before 'gone' appears.
  water.removeFromParent()
  expect(seen).toEqual([0.5, 'gone'])

  const belt = new Mesh(undefined, new MeshBasicMaterial({ map: new Texture() }))
  scene.add(belt)
  setupPlaneScrollMotion(belt, { motion: 'scroll', speed: -2 })
  planeScrollMotion.updatePlaneScrollMotion(1)
  // A negative speed still ends at a positive offset, 0.8, after a step of 1.
  expect(belt.material.map!.offset.x).toBeCloseTo(0.8)
})

test('a host can reach the parts of a running scene', async () => {
  const { scene } = await createJsonScene({ objectList: [box('a')] })
  const bind = (sceneToken: string) => addBinding({ halvixId: 'a', eventName: 'click', sceneToken }, scene)
  // Two bindings differ in nothing but their ids. Removing the first by its id must leave its
  // twin, which is the 1 that clearing 't' then counts, and the binding of the other token
  // survives both.
  const [first] = [bind('t'), bind('t'), bind('other')]
  expect(removeBinding(first!.id, scene)).toBe(first)
  expect([clearBindingsForScene('t', scene), getBindings('a', 'click', scene)]).toEqual([
    1,
    [expect.objectContaining({ sceneToken: 'other' })],
  ])

  const built: unknown[] = []
  const jobs = buildPhasedDeployJobs([box('b'), box('c')], ({ halvixId }) => built.push(halvixId))
  // With one job per frame, 'b' is built before the cancellation, which follows in the same turn,
  // and 'c' is still waiting. The cancelled run must settle as well, or the await would hang.
  const config = resolveDeploySchedulerConfig({ deployScheduler: { maxJobsPerFrame: 1 } })
  const run = runDeployJobsScheduled(jobs, config, {}, scene)
  cancelActiveDeployScheduler(scene)
  await run
  expect(built).toEqual(['b'])
})

test('records are handed to their domains one by one, whatever becomes of the others', async () => {
  const warnings = catchWarnings()
  const heard: unknown[] = []
  const api = { createQuay() {}, deployQuay() {}, createQuayJson() {} }
  registerDomains([{ id: 'quay', api, resolveDomainModel: ({ name }) => void heard.push(name) }])
  // Three of the entries can't be delivered, but just two warn: the number is passed over
  // silently. 'c' stands last to show that the bad ones before it don't end the loop.
  const records = [
    { domain: 'quay', name: 'a' },
    7,
    { name: 'b' },
    { domain: 'sea' },
    { domain: 'quay', name: 'c' },
  ]
  applyDomainModelList(new Object3D(), records, {} as never)
  // Just the first three words of each warning are compared, which leaves the rest of its wording
  // free.
  expect([heard, warnings.map(line => line.split(' ').slice(0, 3).join(' '))]).toEqual([
    ['a', 'c'],
    ['[applyDomainModelList] missing domain', '[applyDomainModelList] unknown domain:'],
  ])
})

test("an object in the library's own format is wrapped for its domain, and anything else stays", () => {
  const json = new Object3D().toJSON()
  // The label loses its file extension, and the very same json ends up inside the single domain
  // model.
  expect(wrapNativeSceneJson(json, { label: 'Chair.json' })).toMatchObject({
    label: 'Chair',
    worldInfo: { domainModelList: [{ domain: 'nativeThree', json }] },
  })
  const other = [json]
  // toBe checks identity: input that isn't wrapped comes back as the same array, not as a copy.
  expect(wrapNativeSceneJson(other)).toBe(other)
})

test("a model in the library's own format that can't be loaded leaves a line in the log", async () => {
  const log = vi.spyOn(sceneLogger, 'error').mockImplementation(() => {})
  // Restoring the spy here also works when an expectation fails, so later tests get the real
  // logger back.
  onTestFinished(() => log.mockRestore())
  const parent = new Object3D()
  // A record without a modelPath isn't an error, so nothing may be logged for it.
  await loadNativeObjectModel({}, parent)
  expect(log).not.toHaveBeenCalled()
  // The failed load must not reject, or this await would fail the test. It leaves one log entry
  // that contains the path, and the parent stays empty.
  await loadNativeObjectModel({ modelPath: 'blob:gone' }, parent)
  expect([parent.children, log.mock.calls]).toEqual([[], [expect.arrayContaining(['blob:gone'])]])
})

test("a domain's id names its ancestors", () => {
  expect([
    qualifiedIdLeaf(' plant.belt '),
    parentQualifiedId('plant.belt'),
    parentQualifiedId('plant'),
  ]).toEqual(['belt', 'plant', null])
  // A blank key is no domain at all, so it doesn't count as top-level although it has no dot.
  expect(['plant', ' ', 'plant.belt'].map(isTopLevelDomainKey)).toEqual([true, false, false])
  // Outer spaces were accepted above, but a capital letter makes the id invalid and throws.
  expect(() => qualifiedIdLeaf('Plant')).toThrow('[domain] invalid qualified id: Plant')
})
