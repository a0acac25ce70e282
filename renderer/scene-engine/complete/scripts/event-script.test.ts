/*
 * Tests event scripts from their text to their effect on a scene. The first tables check the
 * parser alone, by the shape of its program and by its error messages. The others run scripts
 * against small scenes and look at live objects, their records and the warnings. The last tests
 * are about time: disposal before, during and after a wait, and loops that would otherwise never
 * give way.
 */
import { box, catchWarnings } from '#renderer/scene-engine/basics/test-scenes'
import {
  createJsonScene,
  createJsonSceneSimple,
  getObjectByHalvixId,
  type LoadedScene,
} from '#renderer/scene-engine/complete/index'
import { expect, test, vi } from 'vitest'
import { runDslScript } from './run-script.ts'
import { parseEventScriptText } from './script-text.ts'

/**
 * As one line of JSON, a program can be checked for its nodes and their order with a single
 * pattern.
 */
const programOf = (text: string) => JSON.stringify(parseEventScriptText(text).body)

// In -2 ^ 2 the left side of the power is the negated 2. In 2^3^2 the right side is itself a
// power.
test.each([
  [
    'a run line between statements',
    'var a = 1\nRUN object.get id=a;\nif (a) { b() }',
    /Var.*"Run","commandText":"object.get id=a".*If/,
  ],
  ['a sign that binds tighter than a power', '-2 ^ 2', /"\^","left":\{"type":"Unary/],
  ['powers from the right', '2^3^2', /"right":\{"type":"BinaryExpression","operator":"\^"/],
  ['a typed reference', 'box lamp = ref("lamp")', /"name":"lamp".*"Resolve.*"lamp".*"objType":"box"/],
  ['empty loop heads', 'for (;;) { break; };; # done', /"init":null,"test":null,"update":null/],
])('reads %s', (_name, text, expected) => {
  expect(programOf(text)).toMatch(expected)
})

// Positions are line and column, both counted from 1: in "await 5" the 5 stands at 1:7.
test.each([
  ['if (a) {\nrun object.get id=a\n}', 'Unexpected token eof:null at 1:9'],
  ['if (a) { } else if (b) { }', 'Expected { but got if at 1:17'],
  ['a = 1\n  2 = a', 'Invalid assignment target at 2:5'],
  ['await 5', 'Expected wait but got 5 at 1:7'],
  ['var x', 'Expected = but got null at 1:6'],
  // a string that is never closed takes the rest
  ['say("a\\")', 'Expected ) but got null at 1:10'],
  ['a ~ b', 'Unexpected character "~" at 1:3'],
])('refuses %j', (text, error) => {
  expect(() => parseEventScriptText(text)).toThrow(error)
})

/** Runs a script as the event of a box, and gives the scene. */
async function run(text: string, context: object = {}, sceneConfig = {}) {
  // The box "self" starts at x = 1, which the expected positions below build on. The lamp can be
  // found by its id "lamp" or its refName "light".
  const runtime = createJsonSceneSimple({
    sceneConfig: { lights: [] },
    objectList: [box('self', { position: { x: 1 } }), box('lamp', { refName: 'light' })],
  })
  const find = (id: string) => getObjectByHalvixId(id, runtime.scene)
  // The context is spread last, so that a test can replace any of the defaults.
  await runDslScript(
    text,
    { ...runtime, object: find('self'), eventName: 'click', ...context },
    { sceneConfig },
  )
  return { ...runtime, find }
}

test('a script computes, waits, runs commands and moves objects with their records', async () => {
  const warnings = catchWarnings()
  const { find } = await run(
    `
    var total = 0
    repeat (2.9) { total = total + 1 }                  // two rounds
    for (var i = 0; i < 10; i = i + 1) { if (i == "3") { break } total = total + i }
    while (total < 7) { total = total + 1; continue; total = 99 }
    self.moveBy(total, abs(-2))
    await wait(-5)
    run object.add descriptor={"objType":"sphere","halvixId":"ball"}
    ref("ball").scaleBy(2, "x")
    sphere wrong = ref("light")
    if (wrong == 0 || event == "click" && payload.key == "m") { ref("light").visible = false }`,
    {
      payload: { key: 'm' },
    },
  )
  // The total is 2 after the repeat. The loop adds 0, 1 and 2 and breaks at 3, which makes 5, and
  // the while loop brings it to 7, as continue skips the 99. Moving by (7, 2) from x = 1 ends at
  // (8, 2).
  expect(find('self')?.position).toMatchObject({ x: 8, y: 2 })
  expect(find('self')?.userData.objJson.position).toEqual({ x: 8, y: 2, z: 0 })
  // The factor "x" is no number and counts as 1, as does the factor left out for z.
  expect(find('ball')?.scale).toMatchObject({ x: 2, y: 1, z: 1 })
  expect(find('lamp')?.visible).toBe(false)
  // The lamp is a box, so declaring it as a sphere gives null and this one warning.
  expect(warnings).toEqual([expect.stringContaining('typed resolve mismatch')])
})

// Members that would lead to constructors, prototypes or the page's globals must look as if they
// didn't exist, so that calling them fails like any misspelled method.
test.each([
  ['while (true) { }', 'EventScript exceeded maxSteps (1000)'],
  ['nobody', 'Unknown identifier "nobody"'],
  ['ref("nobody").hide()', 'Attempted to call missing method "hide"'],
  ['"a"()', 'Attempted to call a non-function value'],
  // nothing leads out of the scene
  ['self.object3D.removeFromParent()', 'missing method'],
  ['self.constructor("x")', 'missing method'],
  ['self.show.constructor("x")', 'missing method'],
  ['payload.view.alert()', 'missing method'],
  ['abs.constructor("x")', 'missing method'],
  ['"a".constructor.constructor("x")', 'missing method'],
  ['payload.__proto__.toString()', 'missing method'],
])('%s ends the script', async (text, error) => {
  // The helper is async, so even an error thrown before the first wait arrives as a rejection.
  await expect(run(text, { payload: { view: globalThis } })).rejects.toThrow(error)
})

test('a script sets only what is its own, and runs only the commands that its scene allows', async () => {
  const warnings = catchWarnings()
  const { find } = await run(
    `payload.__proto__.hacked = 1
     self.halvixId = "other"
     run scene.load json={}
     run object.remove id=lamp
     run object.add
     run object.patch id=lamp partial={"__proto__":{"hacked":1},"visible":false}`,
    { payload: {} },
    { eventScript: { allowedCommands: ['object.patch', 'scene.load'] } },
  )
  // A fresh object would show the property if a script had reached the prototype that all plain
  // objects share. The patch must drop that key and still apply the visible beside it.
  expect({}).not.toHaveProperty('hacked')
  expect(find('self')?.userData.objJson.halvixId).toBe('self')
  expect(find('lamp')?.visible).toBe(false)
  expect(warnings).toHaveLength(3)
})

// Both scenes use the ids "a" and "b". Disposing the first runs both of its scripts: a moves b by
// 1 and b moves a by 2, hence [2, 1], while the second scene stays at 0.
test('a scene still finds all its objects as it goes, and none of another one with the same ids', async () => {
  const say = (script: string) => ({ events: { 'scene.dispose': { script } } })
  const objectList = [box('a', say('ref("b").moveBy(1)')), box('b', say('ref("a").moveBy(2)'))]
  const [gone, stays] = [await createJsonScene({ objectList }), await createJsonScene({ objectList })]
  // The objects are fetched while both scenes are live, to be looked at after the disposal.
  const [going, staying] = [gone, stays].map(({ scene }) =>
    ['a', 'b'].map(id => getObjectByHalvixId(id, scene)!),
  )
  const warnings = catchWarnings()
  gone.dispose()
  expect(going!.map(({ position }) => position.x)).toEqual([2, 1])
  expect(staying!.map(({ position }) => position.x)).toEqual([0, 0])
  expect(warnings).toEqual([])
})

test('a script that its scene lets run for ever holds up nobody', async () => {
  const runtime = createJsonSceneSimple({ objectList: [box('self')] })
  // The step limit is too high to be reached in practice, so only the regular pauses of the
  // interpreter let the timer below fire. Without them the test would hang.
  const sceneConfig = { eventScript: { maxSteps: 1e15 } }
  void runDslScript('while (true) { }', { ...runtime }, { sceneConfig })
  await new Promise(resolve => setTimeout(resolve, 1))
  runtime.dispose()
})

test('a load ends when its scene is disposed while a script waits', async () => {
  const events = { 'scene.ready': { script: 'self.hide()\nawait wait(200)\nself.moveBy(1)' } }
  let runtime: LoadedScene | undefined
  const onSceneReady = vi.fn()
  const loading = createJsonScene(
    { objectList: [box('self', { events })] },
    { onSceneReady, onRuntimeReady: event => void (runtime = event.runtime as LoadedScene) },
  )
  // The script hides the box just before it waits, so an invisible box shows that the scene can
  // now be disposed in the middle of the wait.
  await expect.poll(() => getObjectByHalvixId('self', runtime?.scene)?.visible).toBe(false)
  runtime!.dispose()
  await loading
  expect(onSceneReady).not.toHaveBeenCalled()
})

test('a script that waits while its scene is disposed never goes on', async () => {
  const runtime = createJsonSceneSimple({ objectList: [box('self')] })
  const object = getObjectByHalvixId('self', runtime.scene)!
  let ended = false
  const script = runDslScript('await wait(1)\nself.moveBy(5)', { ...runtime, object })
  const running = Promise.resolve(script).then(() => (ended = true))
  runtime.dispose()
  // The script is expected never to settle, so the timer has to end the race. By then the wait of
  // 1 ms would long be over.
  await Promise.race([running, new Promise(resolve => setTimeout(resolve, 20))])
  expect([ended, object.position.x]).toEqual([false, 0])
})
