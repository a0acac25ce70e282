/*
 * Runs whole scenes through the public calls and checks what stands afterwards and which warnings
 * were given. Results are compared as outlines, in which `g(p)` means that p is a child of g, and
 * siblings appear in the order in which they joined their parent. The `late` builder and the
 * `broken` deployer below are registered once and serve several tests.
 */
import { box, catchWarnings, outline } from '#renderer/scene-engine/basics/test-scenes'
import { createBoxObject } from '#renderer/scene-engine/builders/solids'
import {
  createJsonScene,
  deployJsonObject,
  deployJsonObjectAsync,
  getObjectByHalvixId,
  reconcileTransformToDescriptor,
  redeployObjectFromRecord,
  registerDeployer,
  registerDomains,
} from '#renderer/scene-engine/complete/index'
import type { Mesh, Object3D } from 'three'
import { expect, test } from 'vitest'
import { attachedRecordOf } from '#renderer/scene-engine/scope/attached-record'
import { buildDetachedObject } from '#renderer/scene-engine/complete/deploy/deploy-object'
import { addRecordBuilders } from './record-builders.ts'

const build = (record: Record<string, unknown>, parent: Object3D) => createBoxObject(record, parent)
// The box joins its parent on a later turn of the event loop, so nothing is there yet when the
// builder returns its promise.
addRecordBuilders({ late: (record, parent) => new Promise(setImmediate).then(() => build(record, parent)) })
registerDeployer('broken', () => {
  throw new Error('no')
})

test('each bad record gives its warning, and the rest stands', async () => {
  const warnings = catchWarnings()
  const objectList = [
    box('a'),
    null,
    { objType: 'gizmo', name: 'x' },
    { objType: 'broken' },
    { objType: 'wind' },
    { objType: 'native', name: 'y' },
    { domain: 'nowhere' },
    box('b', { geometry: 'wide', material: 7, position: [1], priority: 1 }),
  ]
  // `b` is last in the list but stands first: both boxes are built in phase 2, and its priority 1
  // beats the default 0. Its malformed geometry, material and position don't keep it from being
  // built.
  expect(outline((await createJsonScene({ objectList })).scene)).toBe('b a')
  // The warnings follow the order of building, so the domain record, which belongs to phase 4,
  // comes last. The broken record is at index 3 of the list but is named `deploy-2-2`, because the
  // null before it is dropped before positions are given.
  expect(warnings).toEqual([
    expect.stringMatching(/^\[deployMeshWithDomains\] unrecognized objType, skipped.* gizmo x$/),
    '[deployScheduler] job failed: deploy-2-2 Error: no',
    '[sceneLoad] objType wind: no deployer registered (import from "halvix")',
    expect.stringContaining('cannot parse native record'),
    expect.stringContaining('[nativeObjectBuilder] skipped'),
    '[applyDomainModelList] unknown domain: nowhere',
  ])
})

test('an unknown kind becomes the default model where the scene asks for it', async () => {
  const warnings = catchWarnings()
  const { scene } = await createJsonScene({
    sceneConfig: { enableDefaultModel: true },
    objectList: [{ objType: 'gizmo', halvixId: 'g' }],
  })
  expect((await redeployObjectFromRecord(scene, 'g'))?.position.y).toBe(0.5)
  // A single warning is expected, although the redeploy follows the load.
  expect(warnings).toEqual([
    expect.stringContaining(
      'sourceObjType=gizmo; rendered as default object via enableDefaultModel (built-in red',
    ),
  ])
})

test('what arrives later is built once, into its parent; a box stands in only for what never comes', async () => {
  catchWarnings()
  const late = (halvixId: string) => ({ objType: 'late', halvixId })
  const { scene } = await createJsonScene({
    objectList: [{ halvixId: 'g', subScene: [late('l'), { objType: 'gizmo', halvixId: 'z' }] }],
  })
  const added = await deployJsonObjectAsync(scene, { ...late('m'), subScene: [late('n')] })
  // `l` is listed before `z` but arrives later, and no box takes its place, because its promise
  // counts as something on its way. `z` builds nothing and so becomes a box at once. `n` hangs
  // under `m`, as children wait for their parent to arrive.
  expect(outline(scene)).toBe('g(z l) m(n)')
  expect(added).toBe(getObjectByHalvixId('m', scene))
  expect(() => deployJsonObject(scene, {})).toThrow(
    expect.objectContaining({ code: 'E_OBJECT_RECORD_INVALID' }),
  )
})

test('an object can be built for no scene; what arrives later can’t', () => {
  const group = buildDetachedObject({ objType: 'group', halvixId: 'g', subScene: [box('a')] })!
  // The group has its child although it was never put into a parent itself.
  expect([group.parent, outline(group)]).toEqual([null, 'a'])
  expect(buildDetachedObject({ objType: 'externalModel', modelPath: '/a.glb' })).toBeUndefined()
})

test('a rebuild keeps the kind, the children and what was written back', async () => {
  const { scene, runtimeContext } = await createJsonScene({
    objectList: [{ halvixId: 'g', subScene: [{ objType: 'plane', halvixId: 'p' }] }],
  })
  const before = getObjectByHalvixId('p', scene)!
  before.position.x = 4
  // Writes the moved position back to the record. The rebuild starts from the record, so without
  // this step x would not come out as 4.
  reconcileTransformToDescriptor(before)
  await redeployObjectFromRecord(scene, 'g')
  const after = getObjectByHalvixId('p', scene) as Mesh
  // Rebuilding `g` replaces its child as well, hence a different object. The geometry type shows
  // that the child was built as a plane again, not replaced by the box that stands in for what
  // builds nothing.
  expect([outline(scene), after === before, after.geometry.type, after.position.x]).toEqual([
    'g(p)',
    false,
    'PlaneGeometry',
    4,
  ])
  // The mark comes from the write-back of `p`; rebuilding `g` adds no id of its own.
  expect([...runtimeContext.descriptorBinding!.jsonDirtyIds]).toEqual(['p'])
})

test("a host's domain and deployer build their records, domains last", async () => {
  const warnings = catchWarnings()
  const api = { createBelt() {}, deployBelt() {}, createBeltJson() {} }
  const cyclic = [
    { id: 'a', api, peerDomains: ['b'] },
    { id: 'b', api, peerDomains: ['a'] },
  ]
  expect(() => registerDomains(cyclic)).toThrow('[domain] cyclic peerDomains or parent dependency: a')
  registerDomains([
    {
      id: 'plant.belt',
      api,
      defaultHandler: 'short',
      domainHandlers: { short: build },
      legacyBoxObjTypes: { oldBelt: 'short' },
    },
    { id: 'plant', api: {} },
  ])
  // Spaces and capitals in the registered name don't matter: records of type `crane` find this
  // deployer.
  registerDeployer(' Crane ', build)
  const { scene, runtimeContext } = await createJsonScene({
    objectList: [
      { domain: 'plant.belt', halvixId: 'belt' },
      { objType: 'oldBelt', halvixId: 'old' },
      { domain: 'plant.belt', handler: 'constructor' },
      { domain: 'plant' },
      { objType: 'crane', halvixId: 'crane' },
    ],
  })
  // `crane` is last in the list but stands first, since ordinary objects are built before domains.
  expect(outline(scene)).toBe('crane belt old')
  // The record with the legacy type is indexed under the domain as well, though it names no domain
  // itself.
  expect(runtimeContext.domainIndex.getHalvixIdsByDomain('plant.belt')).toEqual(['belt', 'old'])
  const belt = getObjectByHalvixId('belt', scene)!
  expect(await redeployObjectFromRecord(scene, 'belt')).not.toBe(belt)
  // Every plain object inherits a property called `constructor`, so this name would be found by a
  // lookup that didn't insist on the domain's own handlers.
  attachedRecordOf(getObjectByHalvixId('belt', scene)!)!.handler = 'constructor'
  expect(await redeployObjectFromRecord(scene, 'belt')).toBeNull()
  // The first redeploy moved `belt` to the end. The second built nothing, so it gave null and left
  // that object standing.
  expect(outline(scene)).toBe('crane old belt')
  expect(warnings).toEqual([
    expect.stringContaining('[domain:plant] namespace-only descriptor'),
    expect.stringContaining('unsupported handler'),
    expect.stringContaining('such as plant.<subDomain>'),
    expect.stringContaining('unsupported handler'),
  ])
})

test('a host follows each object, and its own failures stop nothing', async () => {
  const warnings = catchWarnings()
  const seen: string[] = []
  await createJsonScene(
    {
      objectList: [
        { halvixId: 'g', subScene: [box('a')] },
        { objType: 'broken', halvixId: 'b' },
      ],
    },
    {
      // The rejection concerns `a` alone, which is built nevertheless: it is reported as deployed
      // below.
      onObjectBeforeCreate: ({ halvixId }) =>
        halvixId === 'a' ? Promise.reject(new Error('host')) : undefined,
      onObjectDeployed: ({ halvixId, object3D }) => seen.push(`${halvixId}:${object3D?.type}`),
      onObjectDeployFailed: ({ halvixId, error }) => seen.push(`${halvixId}:${error}`),
    },
  )
  // `a` comes before `g` because a group counts as deployed only after its children.
  expect(seen).toEqual(['a:Mesh', 'g:Group', 'b:Error: no'])
  expect(warnings[0]).toBe('[objectLifecycle] onObjectBeforeCreate failed: a Error: host')
})
