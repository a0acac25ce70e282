/*
 * Runs commands against real scenes and documents and checks both the answers and what they leave
 * behind. The first tables cover the parser alone; the later tests go through
 * `executeSceneCommand` with a context that carries scene, camera and document from one command to
 * the next. Within a test the order of commands therefore matters, since later expectations rest
 * on earlier changes. `openScene` gives its callers a fresh scene, together with a second one that
 * shows whether a change leaked across.
 */
import { box, catchWarnings, outline } from '#renderer/scene-engine/basics/test-scenes'
import { createJsonSceneSimple, getObjectByHalvixId } from '#renderer/scene-engine/complete/index'
import { expect, test } from 'vitest'
import { parseCommandLine } from './command-line.ts'
import { createCommandContext } from './command-result.ts'
import { executeSceneCommand, sharedCommandRegistry } from './execute.ts'

test.each<[unknown, object]>([
  [
    'object.add descriptor={"objType":"box","position":{"x":Math.PI/2}} # {',
    { op: 'object.add', args: { descriptor: { objType: 'box', position: { x: Math.PI / 2 } } } },
  ],
  [
    '# one\n object.patch id=a partial={"visible":false} opacity=0.5 flag=true tag=red name="a b\\""\n',
    {
      v: 1,
      args: { id: 'a', partial: { visible: false }, opacity: 0.5, flag: true, tag: 'red', name: 'a b"' },
    },
  ],
  ['scene.list', { op: 'scene.list', args: {} }],
  ['{"op":" scene.list ","v":2,"args":[]}', { v: 2, op: 'scene.list', args: {} }],
])('reads the command %j', (line, command) => {
  // The " # {" at the end of the first row is cut off before parsing. The match is partial, so
  // rows that don't name `v` leave the version unchecked.
  expect(parseCommandLine(typeof line === 'string' ? line.replace(' # {', '') : line)).toMatchObject(command)
})

// The row with `trueish` fails at its tail: `true` is taken as the value, and "ish" is then read
// as the next key. The row `list` has no dot, so it is tried as JSON, and its message is the one
// about the expected form.
test.each([
  ['', 'command input is empty.'],
  ['scene.list\nscene.list', 'use parseCommandScript for multiple lines.'],
  ['object.patch id=a flag=trueish', 'micro DSL argument "ish" requires \'=\' value.'],
  ['object.patch a={"b":1', 'unbalanced JSON value in micro DSL.'],
  ['object.patch a="b', 'unterminated string in micro DSL.'],
  ['object.patch __proto__=1', 'invalid micro DSL argument key.'],
  ['list', 'invalid command line (expected JSON object or micro DSL'],
  ['{}', 'command requires non-empty "op".'],
])('refuses the command %j', (line, error) => {
  expect(() => parseCommandLine(line)).toThrow(error)
})

/** A scene beside which another one, with the same ids, must stay as it is. */
function openScene() {
  const group = { objType: 'group', halvixId: 'group', subScene: [box('inner')] }
  const floor = { objType: 'plane', halvixId: 'floor', geometry: { width: 2, height: 1 } }
  const document = {
    sceneConfig: { lights: [{ type: 'hemisphere', id: 'sky' }] },
    objectList: [box('a'), group, floor],
  }
  const { scene, camera } = createJsonSceneSimple(document)
  const context = createCommandContext({ scene, camera, document })
  // Both scenes are loaded from the same document object, so a command that wrote into shared
  // records or looked up ids outside its own scene would show in the second one. Its serialized
  // form is taken now, before any command runs.
  const other = createJsonSceneSimple(document).scene
  const before = JSON.stringify(other.toJSON().object)
  return {
    context,
    scene,
    run: (command: unknown, options = {}) => executeSceneCommand(context, command, options),
    find: (id: string) => getObjectByHalvixId(id, scene),
    isOtherUntouched: () => JSON.stringify(other.toJSON().object) === before,
  }
}

test('commands change one live scene, as records and as lines', async () => {
  const { run, find, scene, context, isOtherUntouched } = openScene()
  // The five are the four objects a, group, inner and floor, plus the light with the id "sky",
  // which is listed because it carries a record too.
  expect((await run('scene.list')).data).toMatchObject({
    count: 5,
    items: expect.arrayContaining([{ halvixId: 'inner', name: '', objType: 'box', parentHalvixId: 'group' }]),
  })
  expect(await run('object.add descriptor={"objType":"sphere","halvixId":"ball"} parent=group')).toEqual({
    ...{ ok: true, op: 'object.add', mode: 'runtime', error: null },
    data: { halvixId: 'ball', needsRedeploy: false, needsAsync: false },
  })
  expect(outline(scene)).toBe('a group(inner ball) floor')

  await run({
    op: 'object.patch',
    args: { id: 'a', partial: { position: { x: 2 }, material: { color: 'red' } } },
  })
  expect(find('a')?.position.x).toBe(2)
  const before = find('floor')
  // A new height can't be set on a finished plane geometry, so the answer reports a redeploy, and
  // the id then leads to another object. References taken before such a patch are stale, which is
  // why `find` is called again below.
  expect(await run('object.patch id=floor path=geometry.height value=3')).toMatchObject({
    data: { needsRedeploy: true, strategy: 'path', path: 'geometry.height' },
  })
  expect(find('floor')).not.toBe(before)
  expect(find('floor')).toMatchObject({ geometry: { type: 'PlaneGeometry', parameters: { height: 3 } } })
  // The lid is added first so that the rebuild of its parent has a child to carry over. Each
  // rebuilt object moves to the end of the scene: patching group and then a leaves floor in front,
  // followed by group and a, both with their children.
  await run('object.add descriptor={"objType":"box","halvixId":"lid"} parent=a')
  for (const id of ['group', 'a']) await run(`object.patch id=${id} partial={"geometry":{"width":2}}`)
  expect(outline(scene)).toBe('floor group(inner ball) a(lid)')

  // A path may be written as a pointer with slashes, as here, or with dots, as in `position.x`
  // below.
  expect((await run('object.get id=a path=/material/color')).data).toEqual({
    halvixId: 'a',
    path: '/material/color',
    value: 'red',
  })
  // The object is moved behind the record's back. Only the reconcile brings the 7 into the record,
  // and `object.get` reads the record, not the object.
  find('a')?.position.setX(7)
  expect((await run('object.reconcile')).data).toMatchObject({ scope: 'scene' })
  expect((await run('object.get id=a path=position.x')).data?.value).toBe(7)
  expect((await run('material.patch id=a partial={"opacity":0.5}')).op).toBe('material.patch')
  expect(find('a')).toMatchObject({ material: { opacity: 0.5, transparent: true } })
  // The position is cloned because the camera's own vector is changed in place; without the copy
  // the comparison would hold a vector against itself. The command names both an id and a
  // selection, and the expected "id" shows which one wins.
  const eye = context.camera!.position.clone()
  expect(await run('camera.fit id=a target=selection')).toMatchObject({ ok: true, data: { target: 'id' } })
  expect(context.camera!.position.equals(eye)).toBe(false)
  expect((await run('object.remove id=a')).data).toMatchObject({ removedDescriptor: { halvixId: 'a' } })
  expect(find('a')).toBeNull()
  expect(isOtherUntouched()).toBe(true)
})

test.each([
  ['object.add descriptor={"objType":"box","halvixId":"a"}', 'duplicate halvixId "a".'],
  ['object.add descriptor={"objType":"box"} parent=nobody', 'Parent not found for halvixId "nobody".'],
  ['object.add', 'object.add requires args.descriptor object.'],
  ['object.remove id=sky', 'protected runtime object'],
  ['object.patch id=nobody partial={}', 'Object not found for halvixId "nobody".'],
  ['object.patch id=a', 'object.patch requires args.partial or args.path.'],
  ['object.patch id=a partial={"halvixId":"b"}', 'halvixId cannot be changed.'],
  ['object.patch id=a path=halvixId value=b', 'halvixId cannot be changed.'],
  ['object.patch id=a path=no.where value=1', 'JSON Pointer segment "no" missing on path "/no/where".'],
  ['object.patch id=a path=constructor.prototype.hacked value=1', '"constructor" is not allowed.'],
  ['object.get id=nobody', 'Object not found for halvixId "nobody".'],
  ['scene.export format=gltf', 'unsupported export format "gltf".'],
  ['camera.fit target=selection', 'camera.fit target "selection" requires ctx.options.selectionId.'],
  ['scene.applyPatch patch=[]', 'scene.applyPatch requires args.patch array.'],
  ['scene.applyPatch patch=[{"op":"move","path":"/objectList/0"}]', 'unsupported op: move'],
  ['scene.applyPatch patch=[{"op":"add","path":"/scene"}]', 'path not allowed: /scene'],
  ['scene.applyPatch patch=[{"op":"add","path":"/objectList/9"}]', 'is no position in the list'],
  [
    'scene.applyPatch patch=[{"op":"add","path":"/sceneConfig/__proto__/hacked","value":1}]',
    'path not allowed',
  ],
  ['scene.applyPatch patch=[{"op":"replace","path":"/worldInfo/x/y"}]', 'path missing segment "worldInfo"'],
  ['scene.dance', 'unknown command "scene.dance".'],
])('%s is answered with its fault', async (line, error) => {
  // Each row gets its own scene, so no failed command can disturb the next row. Comparing the
  // document as text also catches a change made halfway before the error. The last check looks at
  // a fresh object, which would show "hacked" if a path had reached the prototype shared by all
  // plain objects.
  const { run, context } = openScene()
  const before = JSON.stringify(context.document)
  expect(await run(line)).toMatchObject({ ok: false, error: expect.stringContaining(error) })
  expect(JSON.stringify(context.document)).toBe(before)
  expect({}).not.toHaveProperty('hacked')
})

test('documents are patched and checked without a scene, where the rest is refused or skipped', async () => {
  const context = createCommandContext({ document: { objectList: [box('a'), box('b'), box('c')] } })
  const run = (line: string, executeMode: 'auto' | 'document' | 'runtime') =>
    executeSceneCommand(context, line, { executeMode })
  // The operations run in order, each on the result of the one before: a b c becomes a c, then
  // first a c, then first a c last. Index 1 in the final replace is therefore a, not b. The dotted
  // path also has to create `sceneConfig` and `camera`, which the document lacks.
  const patch = JSON.stringify([
    { op: 'remove', path: '/objectList/1' },
    { op: 'add', path: '/objectList/0', value: box('first') },
    { op: 'add', path: '/objectList/-', value: box('last') },
    { op: 'add', path: '/sceneConfig.camera.fov', value: 40 },
    { op: 'replace', path: '/objectList/1/name', value: 'lamp' },
  ])
  expect(await run(`scene.applyPatch patch=${patch}`, 'document')).toMatchObject({ data: { patchCount: 5 } })
  expect(context.document).toEqual({
    objectList: [box('first'), box('a', { name: 'lamp' }), box('c'), box('last')],
    sceneConfig: { camera: { fov: 40 } },
  })
  expect((await run('scene.validate', 'document')).data).toMatchObject({ objectCount: 4 })
  expect((await run('scene.list', 'document')).error).toBe(
    'scene.list is runtime-only; executeMode is document.',
  )
  // The same command that "document" refuses counts as a success under "auto": the answer is ok,
  // marked as skipped, and carries a warning.
  expect(await run('scene.list', 'auto')).toMatchObject({
    ok: true,
    data: { skipped: true },
    warnings: [expect.any(String)],
  })
  expect((await run('scene.list', 'runtime')).error).toContain('scene.list requires ctx.scene.')
  // Loading passes in document mode because it needs no scene beforehand. It puts one into the
  // context, so the list that was refused just above now works. Four of the seven entries come
  // from `objectList`; the other three are added by the load.
  expect((await run('scene.load', 'document')).data).toMatchObject({ hasScene: true })
  expect((await run('scene.list', 'runtime')).data?.count).toBe(7)
})

// Each row holds a record, a change to it, the path on the live object where the change must show,
// and the value expected there. For the last row, a second transform must raise the instance count
// from 1 to 2.
test.each([
  [{ objType: 'line', points: [{ x: 0 }, { x: 1 }] }, { material: { color: 'red' } }, 'material.color.r', 1],
  [
    { objType: 'tube', path: { points: [{ x: 0 }, { x: 1 }] } },
    { radius: 3 },
    'geometry.parameters.radius',
    3,
  ],
  [
    { objType: 'instanced', transforms: [{ position: { x: 1 } }] },
    { transforms: [{ position: { x: 1 } }, { position: { x: 3 } }] },
    'count',
    2,
  ],
])('a change of %j shows', async (record, partial, path, expected) => {
  catchWarnings()
  const { run, find } = openScene()
  await run({ op: 'object.add', args: { descriptor: { ...record, halvixId: 'b' } } })
  expect(await run({ op: 'object.patch', args: { id: 'b', partial } })).toMatchObject({ ok: true })
  expect(find('b')).toHaveProperty(path, expected)
})

test('an object stays as it was where nothing can be built from its changed record', async () => {
  catchWarnings()
  const { run, find } = openScene()
  // The object is kept to compare by identity: after two failed patches the very same object must
  // still stand in the scene, and its record must equal the original. The name in the first patch
  // is valid by itself, so finding it in the record would mean the patch was applied in part. The
  // sphere at the end shows that the object can still be patched afterwards.
  const before = find('a')
  for (const line of ['partial={"objType":"bxo","name":"b"}', 'path=objType value=null'])
    expect((await run(`object.patch id=a ${line}`)).error).toContain('stays as it was')
  expect(find('a')).toBe(before)
  expect((await run('object.get id=a')).data?.value).toEqual(box('a'))
  expect(await run('object.patch id=a partial={"objType":"sphere"}')).toMatchObject({ ok: true })
  expect(find('a')).toMatchObject({ geometry: { type: 'SphereGeometry' } })
})

test('a command never lets a document run code of the page', async () => {
  const warnings = catchWarnings()
  const events = { 'scene.ready': { mode: 'javascript', script: 'globalThis.hacked = 1' } }
  const json = JSON.stringify({ objectList: [box('a', { events })] })
  const context = createCommandContext()
  // The command asks for page scripts itself, while the context's options are empty. The warning
  // shows that the context decides and that the request in the command has no effect.
  const line = `scene.load options={"enablePageScripts":true} json=${json}`
  expect(await executeSceneCommand(context, line)).toMatchObject({ ok: true })
  expect(warnings).toEqual([expect.stringContaining('page scripts are switched off')])
})

test('a host adds commands of its own', async () => {
  const { run } = openScene()
  // This is the registry shared by the whole module, so the added command stays registered for
  // tests that run later. The handler returns a plain record, which the executor wraps as `data`.
  const registry = sharedCommandRegistry()
  registry.register('host.greet', (_context, { name }) => ({ greeting: `Hello ${name}` }))
  expect((await run('host.greet name=Ann')).data).toEqual({ greeting: 'Hello Ann' })
  expect(registry.listOps('host')).toEqual(['host.greet'])
  expect(registry.listSpecs('scene').map(({ op }) => op)).toEqual([
    'scene.applyPatch',
    'scene.export',
    'scene.list',
    'scene.load',
    'scene.validate',
  ])
  // An example has to carry `v`, `op` and `args` in full. The parser fills in what is missing, so
  // an example without a version would come back different from how it was written.
  for (const { example, microDslExample } of registry.listSpecs()) {
    expect(parseCommandLine(JSON.stringify(example))).toEqual(example)
    if (microDslExample) expect(parseCommandLine(microDslExample).op).toBe(example.op)
  }
})

test('what is exported loads as the same scene, again and again', async () => {
  const warnings = catchWarnings()
  const context = createCommandContext()
  const run = (op: string, args = {}) => executeSceneCommand(context, { op, args })
  const written = {
    worldInfo: {
      assetLibrary: [{ id: 'wood', url: '/wood.png' }],
      lights: [
        { type: 'hemisphere', groundColor: '#102030' },
        { type: 'spot', intensity: 3, target: { x: 1 } },
      ],
      boxModelList: [{ name: 'gone' }, { name: 'stays', material: { color: 'red' } }],
      groupList: [{ name: 'deep', subScene: [{ name: 'child', position: { y: 2 } }] }],
      helpers: { grid: { size: 4 } },
    },
    sceneConfig: { eventScript: { maxSteps: 5 }, camera: { position: { x: 1, y: 2, z: 3 } } },
  }
  await run('scene.load', { json: written })
  // The destructuring relies on the children standing in the order of `boxModelList`, with gone
  // before stays. Their ids are read from the attached records because the written document gives
  // none.
  const [gone, stays] = context.scene!.children.filter(child => /gone|stays/.test(child.name))
  await run('object.remove', { id: gone!.userData.objJson.halvixId })
  // The object is moved directly and never reconciled, so the export has to take the position from
  // the live scene. The expected 4, 5, 6 further down proves that it does.
  stays!.position.set(4, 5, 6)
  await run('object.add', {
    descriptor: { objType: 'box', name: 'lid' },
    parent: stays!.userData.objJson.halvixId,
  })
  const rounds = []
  for (let round = 0; round < 3; round++) {
    const { json } = (await run('scene.export')).data as { json: Record<string, unknown> }
    // `saveMeta` is blanked so that it takes no part in the comparison. The untouched export is
    // what gets loaded, and the next round exports the scene built from it.
    rounds.push({ ...json, saveMeta: null })
    await run('scene.load', { json })
  }
  expect(rounds[1]).toEqual(rounds[0])
  expect(rounds[2]).toEqual(rounds[0])
  // The lists under `worldInfo` come out under `objectList` and `sceneConfig`. A solid with a
  // child is exported as an outer record that holds the position, with the solid and its child
  // side by side in `subScene`; "gone" must not appear at all.
  expect(rounds[0]).toMatchObject({
    assetLibrary: [{ id: 'wood' }],
    sceneConfig: {
      eventScript: { maxSteps: 5 },
      helpers: { grid: { size: 4 } },
      camera: { position: { x: 1, y: 2, z: 3 } },
      lights: [
        { type: 'hemisphere', groundColor: '#102030' },
        { type: 'spot', intensity: 3, target: { x: 1, y: 0, z: 0 } },
      ],
    },
    objectList: [
      { name: 'deep', subScene: [{ name: 'child', position: { y: 2 } }] },
      {
        position: { x: 4, y: 5, z: 6 },
        subScene: [{ name: 'stays', objType: 'box', material: { color: 'red' } }, { name: 'lid' }],
      },
    ],
  })
  expect(warnings).toEqual([])
})
