/*
 * Vitest cases that run whole documents and single records through the normalizers and compare
 * what comes out. The first table reads lone records, the next cases read full documents in their
 * different forms, and the later ones go through normalizeSceneForLoad, which also fills in
 * lights, camera and asset addresses. Most expectations are partial matches, so a field that isn't
 * listed may still be present. Where a case collects warnings, catchWarnings runs before the call
 * under test, and the expected list also fixes their order.
 */
import { box, catchWarnings } from '#renderer/scene-engine/basics/test-scenes'
import { normalizeSceneForLoad } from '#renderer/scene-engine/load/create-json-scene'
import { expect, test } from 'vitest'
import { mergeObjectLists } from '#renderer/scene-engine/complete/document/merge-lists'
import { normalizeObjectRecord } from './normalize-record.ts'
import { normalizeScenePayload } from './normalize-scene.ts'
import { convertSubSceneLayout } from '#renderer/scene-engine/complete/document/sub-scene-layouts'
import { flattenRecords } from './sub-scenes.ts'

// Each row holds a record, the type forced by its list, and the part of the result that matters;
// null means that the record is dropped. A forced solid yields to a solid that the record names,
// so a cylinder in a sphere list stays a cylinder, while a forced line replaces a box. Children
// outrank both: a box with a subScene becomes a group, and the 7 among its children is left out.
test.each<[object, string | undefined, object | null]>([
  [{ objType: 'Default' }, undefined, null],
  [{ objType: ' SphereGeometry ' }, undefined, { objType: 'sphere' }],
  [{ geometry: { radius: 1 } }, undefined, { objType: 'box' }],
  [{ geometry: { radiusTop: 1 } }, 'pillar', { objType: 'cylinder' }],
  [{ objType: 'cylinder' }, 'sphere', { objType: 'cylinder' }],
  [{ objType: 'box' }, 'line', { objType: 'line' }],
  [{ objType: 'box', subScene: [{}, 7] }, 'line', { objType: 'group', subScene: [{ objType: 'box' }] }],
  [
    { panelWidth: 10, type: 'text', boxType: 'sphere' },
    undefined,
    { objType: 'infoPanel', panelBoxType: 'sphere' },
  ],
  [{ modelPath: 'a', fileType: 'GLB' }, undefined, { objType: 'externalModel', modelFileType: 'glb' }],
  [{ objType: 'Text' }, undefined, { objType: 'text' }],
  [
    { objType: 'roundedbox', radius: 0.3 },
    undefined,
    { geometry: { type: 'RoundedBoxGeometry', radius: 0.3, width: 1 } },
  ],
  [
    { rotation: { rotationX: 1, x: 2, y: '3' }, scale: 2 },
    undefined,
    { rotation: { x: 1, y: 3, z: 0 }, scale: { x: 1 } },
  ],
  [
    { material: { map: { url: ' a ', repeat: { x: 2 } } } },
    undefined,
    { material: { textureUrl: 'a', textureRepeat: { x: 2, y: 1 } } },
  ],
  [{ objType: 'shapeplane', holes: [[{ x: 1 }]] }, undefined, { objType: 'shapePlane', holes: [[{ x: 1 }]] }],
])('reads the record %j of a list of %s', (record, forceObjType, expected) => {
  // Wrapping both sides in an object lets the null rows use the same partial match as the others.
  expect({ read: normalizeObjectRecord(record, { forceObjType }) }).toMatchObject({ read: expected })
})

test('reads the friendly form, and leaves the document as it was', () => {
  const warnings = catchWarnings()
  const document = {
    friendlyMap: {
      balls: 'sphere',
      sphereModelList: { defaults: { material: { color: 'red', opacity: 0.5 } } },
    },
    sceneConfig: { camera: { position: { x: 1 } }, lights: [{ type: 'point' }], custom: 7 },
    worldInfo: {
      cameraPosition: { x: 9, y: 2 },
      lights: [{ type: 'ambient', id: 'sky' }],
      balls: [{ name: 'ball' }],
      sphereModelList: [{ name: 'sphere', material: { opacity: 1 } }],
      meshList: [{ objType: 'cone', name: 'stray' }],
      boxModelList: [
        { name: 'post', instanceCode: 'a' },
        { name: 'post', instanceCode: 'a', position: { x: 2 } },
        { mergeCode: 'm', code: 'part' },
        { objType: 'default', name: 'stand-in' },
      ],
    },
  }
  // Reading lifts sections and gives out ids in place, so this comparison holds only while
  // normalizeScenePayload works on its own copy.
  const before = structuredClone(document)
  const scene = normalizeScenePayload(document)
  expect(document).toEqual(before)
  // Content follows the order of the list specs, not of the document: boxes come first, and
  // sphereModelList precedes balls. Two posts with one instanceCode fold into a single record with
  // two transforms. The sphere keeps its own opacity of 1 over the default 0.5 and takes only the
  // red from the defaults. The default entry becomes the template, so it isn't among the four.
  expect(scene.worldInfo.objectList).toMatchObject([
    { name: 'post', instance: true, transforms: [{}, { position: { x: 2 } }], halvixId: expect.any(String) },
    { name: 'merged:m', merge: true, mergedPartCodes: ['part'] },
    { objType: 'sphere', material: { color: 'red', opacity: 1 } },
    { objType: 'sphere', name: 'ball' },
  ])
  // The typed list is refilled by kind, so the ball counts here although it was written under
  // balls.
  expect(scene.worldInfo.sphereModelList).toHaveLength(2)
  // The camera position is settled axis by axis: x is 1 from sceneConfig, y is 2 from worldInfo
  // and z is 5 from the built-in default. Lights aren't mixed like that: the worldInfo list wins
  // whole, so the point light is gone.
  expect(scene).toMatchObject({
    cameraConfig: { position: { x: 1, y: 2, z: 5 } },
    lightsConfig: [{ id: 'sky' }],
    defaultModelTemplate: { name: 'stand-in' },
    sceneConfig: { custom: 7 },
  })
  expect(warnings).toEqual(['[meshList] skipping entry: objType must be box or sphere: cone stray'])
})

// A filled objectList makes this the standard form, so the box in worldInfo isn't read at all.
test('in the standard form, a section wins over the record that repeats it', () => {
  const scene = normalizeScenePayload({
    worldInfo: { boxModelList: [box('unread')] },
    sceneConfig: { camera: { fov: 30 }, lights: [{ name: 'sun', type: 'spot' }] },
    objectList: [
      { objType: 'camera', fov: 90 },
      { objType: 'light', name: 'sun' },
      { objType: 'light', type: 'point' },
    ],
  })
  // Neither camera has an id or a name to match on, so both records survive. The one from the
  // section stands last, and the last of a kind is the one used.
  expect(scene.cameraConfig.fov).toBe(30)
  // The two suns share the key light:name:sun, so the list's copy is dropped. The unnamed point
  // light has no key and stays, ahead of the section's light.
  expect(scene.lightsConfig).toMatchObject([
    { type: 'point', jsonOrigin: 'list' },
    { type: 'spot', jsonOrigin: 'config' },
  ])
  expect(scene.worldInfo.objectList).toEqual([])
})

// The tree is three levels deep, so a parent that is itself a child is covered as well. Equality
// holds because parentHalvixId is removed once the nesting says the same.
test.each(['flat', 'subSceneList'] as const)('a tree written %s comes back the same', layout => {
  const group = (halvixId: string, ...subScene: object[]) => ({ objType: 'group', halvixId, subScene })
  const objectList = [group('a', box('b'), group('c', box('d'))), box('e')]
  expect(normalizeScenePayload(convertSubSceneLayout({ objectList }, layout)).objectList).toEqual(objectList)
})

test('repairs a broken layout, or refuses it when strict', () => {
  const warnings = catchWarnings()
  const document = {
    objectList: [
      box('child', { parentHalvixId: 'a' }),
      box('a', { subScene: [box('twice'), box('twice')] }),
      box('a'),
      box('orphan', { parentHalvixId: 'nobody' }),
      box('hen', { parentHalvixId: 'egg' }),
      box('egg', { parentHalvixId: 'hen' }),
    ],
    subSceneList: [{ objects: [box('lost')] }],
  }
  const ids = flattenRecords(normalizeScenePayload(document).objectList).map(record => record.halvixId)
  // The child is appended after the children that its parent already had, so it follows the first
  // twice. The orphan stays at the root, while hen and egg hang from no root and are gone.
  expect(ids).toEqual(['a', 'twice', 'child', 'orphan'])
  // The order is that of the passes: blocks are attached first, then flat records are checked for
  // duplicates, unknown parents and cycles, and the finished tree is walked last.
  expect(warnings).toEqual([
    '[subScene] subSceneList block missing parentHalvixId — skipping block',
    '[subScene] duplicate halvixId "a" in objectList — keeping first',
    '[subScene] parentHalvixId "nobody" not found — keeping child at scene root',
    '[subScene] parentHalvixId cycle through "hen" — skipping its records',
    '[subScene] duplicate halvixId "twice" — keeping first occurrence',
  ])
  // Strict stops at the first problem, which is the block without a parent because blocks are
  // handled before flat records.
  expect(() => normalizeScenePayload(document, { subSceneNormalizePolicy: 'strict' })).toThrow(
    'missing parentHalvixId',
  )
})

test("a document can't reach a prototype", () => {
  const hostile = '{"__proto__": {"polluted": 1}, "constructor": {"prototype": {"polluted": 1}}}'
  // The document is parsed from text because JSON.parse makes __proto__ an ordinary own key,
  // whereas an object literal would set the prototype.
  const document = JSON.parse(
    `{"friendlyMap": {"__proto__": "box", "planeList": {"defaults": ${hostile}}}, "worldInfo": {"planeList": [${hostile}]}}`,
  )
  const [record] = normalizeScenePayload(document).objectList
  expect(Object.keys(record!).sort()).toEqual(['halvixId', 'objType'])
  // The first value covers the record and what it inherits, the second the prototype shared by all
  // plain objects.
  expect([record!.polluted, Reflect.get({}, 'polluted')]).toEqual([undefined, undefined])
})

// A missing list gets three default lights, but an empty one counts as a choice and stays empty
// unless runtimeDefaults overrides it. The autoFillLights option turns the filling off even where
// the key is missing.
test.each([
  [{}, {}, 3, 'missing_lights_key'],
  [{ sceneConfig: { lights: [] } }, {}, 0, 'explicit_empty_lights'],
  [
    { sceneConfig: { lights: [], runtimeDefaults: { fillLightsWhenExplicitEmpty: true } } },
    {},
    3,
    'explicit_empty_with_override',
  ],
  [{}, { autoFillLights: false }, 0, 'autoFillLights_disabled'],
])('lights %j with %j', (document, options, count, reason) => {
  const scene = normalizeSceneForLoad(document, options)
  expect([scene.lightsConfig.length, scene.defaultLightsInjectReason]).toEqual([count, reason])
})

// The camera is filled only on request here, while the lights need no option.
test('sizes the default lights and camera to the content', () => {
  const scene = normalizeSceneForLoad(
    { objectList: [box('a', { geometry: { width: 1000 } })] },
    { autoFillCamera: true },
  )
  expect(scene.lightsConfig[0]).toMatchObject({ position: { z: 250 }, shadowCameraFar: 94000 })
  expect(scene).toMatchObject({
    cameraConfig: { far: 26000, fov: 50 },
    controlsConfig: { minDistance: 3.125 },
  })
})

test('keeps only the sound slides of an intro', () => {
  const warnings = catchWarnings()
  const slides = [
    { type: 'image', url: 'a', durationMs: 0 },
    { type: 'text', content: 7, durationMs: 1500 },
  ]
  const { sceneConfig } = normalizeScenePayload({
    sceneConfig: { intro: { postLoad: { slides, excludeFromLoadWait: true } } },
  })
  // The number 7 is turned into text, and the two fields that the input leaves out are filled in.
  expect(sceneConfig.intro).toMatchObject({
    postLoad: { slides: [{ content: '7' }], blockInteraction: false, fadeInMs: 300 },
  })
  expect(warnings).toEqual(['[sceneIntro] image slide skipped: durationMs must be > 0 for postLoad'])
})

test('sends each remote address through the gateway once', () => {
  const objectList = [box('a', { material: { textureUrl: 'https://x/a.png' }, url: 'b.png' })]
  const scene = normalizeSceneForLoad({ objectList }, { assetGateway: { baseUrl: 'https://proxy/base' } })
  // The gateway's path replaces the /base of the configured address, and the remote address
  // travels percent-encoded as a single query value. The relative url is left alone.
  expect(scene.objectList[0]).toMatchObject({
    material: { textureUrl: 'https://proxy/v1/assets/proxy?url=https%3A%2F%2Fx%2Fa.png&kind=image' },
    url: 'b.png',
  })
})

test('merges two lists by identity', () => {
  const merged = mergeObjectLists(
    [box('1'), { name: 'door' }, { n: 1 }],
    [{ n: 2 }, box('4'), { name: 'door', open: true }],
  )
  // The door is matched by name and updated in its old place. Records without an id or name are
  // never paired, so both n records remain. Additions with an identity come before those without,
  // which puts box 4 ahead of n: 2 although the second list has them the other way round.
  expect(merged).toEqual([box('1'), { name: 'door', open: true }, { n: 1 }, box('4'), { n: 2 }])
})
