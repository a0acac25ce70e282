/*
 * Tests the engine's small entry point through whole loads: what gets built, how look-ups by id
 * keep to a scene, and how a failed load is disposed. Most tests compare a scene's `outline` or
 * ask `getObjectByHalvixId` with a scope, so they check the scene graph and the id index together.
 */
import { Group, Mesh, type DirectionalLight } from 'three'
import { expect, test, vi } from 'vitest'
import { box, catchWarnings, outline } from './basics/test-scenes.ts'
import { createJsonScene, getObjectByHalvixId, registerObject, type SceneRuntime } from './index.ts'

test('builds solids, planes, groups and lights without the rest of the engine', async () => {
  // Compared with an empty list at the end, so the `area` light has to pass without a warning too.
  const warnings = catchWarnings()
  const { scene } = await createJsonScene({
    sceneConfig: {
      scene: { background: '#102030' },
      lights: [
        { id: 'sun', type: 'directional', target: { x: 2 } },
        { id: 'sky', type: 'hemisphere' },
        { type: 'area' },
      ],
    },
    objectList: [{ halvixId: 'g', subScene: [box('b'), { objType: 'plane', halvixId: 'p' }] }],
  })
  expect(outline(scene)).toBe('Object3D g(b p)')
  const sun = getObjectByHalvixId('sun', scene) as DirectionalLight
  // The target has to hang in the scene itself, or three.js would not update its world matrix
  // along with the scene.
  expect([sun.castShadow, sun.target.position.x, sun.target.parent]).toEqual([true, 2, scene])
  expect(JSON.stringify(sun.userData)).not.toContain('Target')
  // three.js puts a new hemisphere light at the up vector, (0, 1, 0); without a position in the
  // document it has to stay there.
  expect(getObjectByHalvixId('sky', scene)?.position.y).toBe(1)
  expect(warnings).toEqual([])
})

test('overlapping loads with the same ids keep to their own scenes', async () => {
  // The empty async hook gives both loads something to wait for, so that they interleave.
  const load = (name: string) =>
    createJsonScene(
      { objectList: [box('a', { name }), box('b', { name, parentHalvixId: 'a' })] },
      { onObjectBeforeCreate: async () => {} },
    )
  const [first, second] = await Promise.all([load('first'), load('second')])
  expect([first, second].map(({ scene }) => outline(scene))).toEqual(['a(b)', 'a(b)'])
  expect(getObjectByHalvixId('b', first.scene)?.name).toBe('first')
  // Without a scope, the object of the second load answers here.
  expect(getObjectByHalvixId('b')?.name).toBe('second')
  first.dispose()
  expect(getObjectByHalvixId('b', first.scene)).toBeNull()
  expect(getObjectByHalvixId('b', second.scene)?.name).toBe('second')
})

test('look-ups follow the scene graph, also into another scene', async () => {
  const [here, there] = [await createJsonScene({}), await createJsonScene({})]
  // The inner mesh is registered while its group is still outside any scene; adding the group
  // later has to make both findable.
  const group = new Group().add(registerObject(new Mesh(), box('inner'), {}, here))
  here.scene.add(registerObject(group, { halvixId: ' outer ', name: ' Crate ' }, {}, here))
  // Counts how many of the two ids each scene finds: [2, 0] means both here and none there.
  const found = () =>
    [here, there].map(scope => ['outer', 'inner'].filter(id => getObjectByHalvixId(id, scope)).length)
  expect([found(), group.name]).toEqual([[2, 0], 'Crate'])
  group.removeFromParent()
  expect(found()).toEqual([0, 0])
  there.scene.add(group)
  expect(found()).toEqual([0, 2])
  expect(there.runtimeContext.bucketIndex.getBucketIndexSnapshot().system).toEqual({
    'system:objects': 1,
    'system:environment': 3,
  })
})

test('a load that fails is disposed through the runtime it lent, once', async () => {
  let runtime!: SceneRuntime
  const freed = vi.fn()
  const failing = createJsonScene(
    { objectList: [box('a')] },
    {
      // The promise rejects, so this hook is the only way to get hold of the runtime.
      onRuntimeReady: event => (runtime = event.runtime),
      onSceneReady({ scene }) {
        ;(getObjectByHalvixId('a', scene) as Mesh).geometry.addEventListener('dispose', freed)
        // Thrown at the last stage, when the box is built and has a geometry to free.
        throw new Error('late')
      },
    },
  )
  await expect(failing).rejects.toThrow('late')
  runtime.dispose()
  runtime.dispose()
  expect([freed.mock.calls.length, runtime.scene.children]).toEqual([1, []])
})
