/*
 * Runs whole documents through `createJsonScene` and inspects the three.js objects that come out,
 * so record building is tested together with the loading around it. The first three tests go
 * through `load` and look at the scene's direct children. The last one exports a live scene and
 * loads it again, first as a JSON string and then embedded in a document.
 */
import { box, catchWarnings, outline } from '#renderer/scene-engine/basics/test-scenes'
import {
  createJsonScene,
  exportSceneNativeJson,
  getObjectByHalvixId,
  sceneToStandardJson,
} from '#renderer/scene-engine/complete/index'
import type { InstancedMesh, Mesh } from 'three'
import { expect, test, vi } from 'vitest'

/**
 * With an empty list of lights the scene's children are the built records in their written order,
 * which is what lets the tests take them apart by place.
 */
async function load(objectList: object[], assetLibrary: object[] = []) {
  const { scene } = await createJsonScene({ sceneConfig: { lights: [] }, objectList, assetLibrary })
  return scene.children as Mesh[]
}

test("builds records in the library's own terms, and places every level", async () => {
  const knot = { geometry: { type: 'TorusKnotGeometry' }, material: { color: 'red' } }
  const [parent, rounded, plain, line, crowd] = await load([
    { ...knot, position: { x: 1 }, children: [{}, { ...knot, position: { y: 2 }, scale: { scaleX: 3 } }] },
    { objType: 'roundedbox', material: { type: 'phong' } },
    { objType: 'box', parseMode: 'native', geometry: { width: 2, length: 3 } },
    { geometry: { type: 'LineGeometry', positions: [0, 0, 0, 1, 1, 1] } },
    { ...knot, threeType: 'InstancedMesh', count: 3 },
  ])
  // The empty child record has no type and is left out, so the second one is `children[0]`. It
  // stays at y 2 in its parent's frame, and the scale that names only x keeps 1 elsewhere.
  expect([parent!.position.x, ...parent!.children[0]!.position, ...parent!.children[0]!.scale]).toEqual([
    1, 0, 2, 0, 3, 1, 1,
  ])
  // No material type is written here, so the standard material is the default.
  expect(parent!.material).toMatchObject({ type: 'MeshStandardMaterial', color: { r: 1, g: 0 } })
  expect(rounded).toMatchObject({
    geometry: { type: 'RoundedBoxGeometry' },
    material: { type: 'MeshPhongMaterial' },
  })
  // A box's `length` becomes its depth, and the height that is not written becomes 1.
  expect(plain!.geometry).toMatchObject({ parameters: { width: 2, height: 1, depth: 3 } })
  expect([line!.type, (crowd as InstancedMesh).count]).toEqual(['Line2', 3])
})

test('presets come from the asset library, and a geometry is shared when asked', async () => {
  const shared = { geometryRef: 'lib://ico', sharePolicy: { geometry: 'shared' }, materialRef: 'Glass' }
  const [first, second, own] = await load(
    [shared, shared, { geometryRef: 'ico', geometryOverrides: { radius: 5 }, materialRef: 'fx' }],
    [
      { id: 'ico', assetKind: 'geometry_preset', geometry: { type: 'IcosahedronGeometry', radius: 2 } },
      { id: 'm', name: 'Glass', assetKind: 'materialPreset', material: { opacity: 0.3 } },
      {
        id: 'fx',
        assetKind: 'materialPreset',
        material: { type: 'ShaderMaterial', vertexShader: 'v', shaderSource: { fs: 'LIB://f' } },
      },
      { id: 'f', assetKind: 'shaderSource', code: ' f ' },
    ],
  )
  // Only the geometry has a share policy, so each record still gets a material of its own.
  expect([second!.geometry === first!.geometry, second!.material === first!.material]).toEqual([true, false])
  expect(second!.material).toMatchObject({ opacity: 0.3 })
  // The override replaces the preset's radius of 2. The fragment shader comes from another asset,
  // found although the prefix is in capitals, and its spaces are kept.
  expect(own).toMatchObject({
    geometry: { parameters: { radius: 5 } },
    material: { vertexShader: 'v', fragmentShader: ' f ' },
  })
})

test('a type that fails takes its fallback, once', async () => {
  const warnings = catchWarnings()
  // The library reports an unknown geometry type on the console itself; this keeps that out of the
  // test output.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const meshes = await load([
    { geometry: { type: 'Nope' }, fallback: 'CircleGeometry' },
    { geometry: { type: 'Nope' }, fallback: 'Neither' },
    { geometry: { type: 'CircleGeometry' }, material: { type: 'constructor' } },
  ])
  // The first record becomes a circle. The second fails again with its fallback, and the third has
  // a material type that is no material and no fallback, which makes the two skipped records
  // counted below.
  expect(meshes.map(mesh => mesh.geometry.type)).toEqual(['CircleGeometry'])
  expect(warnings.filter(line => line.includes('skipped'))).toHaveLength(2)
})

test("a live scene, written as the library's JSON, loads again inside a document", async () => {
  const { scene } = await createJsonScene({
    objectList: [{ halvixId: 'g', subScene: [box('a', { position: { x: 3 } })] }],
  })
  const live = getObjectByHalvixId('a', scene)!
  // A reference back to the object itself cannot be written as JSON, so the export has to leave it
  // out, yet the live object must still have it afterwards.
  live.userData.owner = live
  const { jsonString } = exportSceneNativeJson(scene)
  expect(live.userData.owner).toBe(live)
  const again = await createJsonScene({ worldInfo: { nativeSceneList: [{ jsonData: jsonString }] } })
  expect(outline(again.scene)).toBe('__halvix_native_scene__(g(a))')
  // The id and the position must both survive the trip through the library's format.
  expect(getObjectByHalvixId('a', again)?.position.x).toBe(3)
  expect(again.scene.getObjectsByProperty('isLight', true)).toHaveLength(3)
  expect(again.runtimeContext.bucketIndex.getSystemBucketTagsForHalvixId('a')).toEqual(['native-scene'])
  // a document that also has the records shows each object once, beside what a light shines at
  const document = sceneToStandardJson(scene, {}, { embedNative: true })
  expect(outline((await createJsonScene(document)).scene)).toBe('__halvix_native_scene__ Object3D g(a)')
})
