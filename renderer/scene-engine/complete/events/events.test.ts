/*
 * Exercises scene events from whole loaded scenes down to the binding store, the listener manager
 * and picking. Scenes are built by `load`, their records carry `tell` actions, and what those
 * actions report gathers in the shared `heard` list, whose order the tests compare. Since that
 * list and the action handlers belong to the module, `load` empties the list first, and a test
 * that looks at a later phase empties it again. Refusals and tolerated failures are checked
 * through caught warnings.
 */
import { box, catchWarnings } from '#renderer/scene-engine/basics/test-scenes'
import {
  createJsonScene,
  completeContext,
  registerActionHandler,
  registerDomains,
  registerObject,
  removeObjectById,
  type LoadOptions,
} from '#renderer/scene-engine/complete/index'
import { addObjectFromDescriptorAsync } from '#renderer/scene-engine/complete/editing/add-remove'
import { Group, Object3D, OrthographicCamera } from 'three'
import { expect, test } from 'vitest'
import { createEventBindingStore } from './event-bindings.ts'
import { createEventMechanism } from './event-mechanism.ts'
import { choosePickedObject, pickObjectAtPointer, resolveHalvixIdFromObject } from './picking.ts'

/** What the scenes of these tests have told, in order. */
const heard: string[] = []
// Without a `text` the event's name is reported, so a plain `click` on `a` is heard as "click a".
registerActionHandler(
  'tell',
  ({ text }, { halvixId, eventName }) => void heard.push(`${text ?? eventName} ${halvixId}`),
)
registerActionHandler('fail', () => {
  throw new Error('no')
})
/**
 * Gives each named event one `tell` action without a text, in the form that a record's `events`
 * field takes.
 */
const tell = (...eventNames: string[]) =>
  Object.fromEntries(eventNames.map(name => [name, { action: { type: 'tell' } }]))

async function load(objectList: object[], options: LoadOptions = {}, sceneConfig = {}) {
  // Emptied before the scene is made, because loading already sends the ready events that tests
  // look for.
  heard.length = 0
  return createJsonScene({ sceneConfig: { lights: [], ...sceneConfig }, objectList }, options)
}

test('a scene and its objects are told of their coming and going, parents first', async () => {
  const events = tell('object.ready', 'object.dispose', 'scene.ready', 'scene.dispose')
  const group = { objType: 'group', halvixId: 'group', events, subScene: [box('inner', { events })] }
  const scene = { objType: 'scene', halvixId: 'root', events: tell('scene.ready') }
  const runtime = await load([scene, group])
  // `scene.ready` reaches all its listeners before the first `object.ready` is sent. The root is
  // missing from the second row because its record listens to `scene.ready` alone.
  expect(heard).toEqual([
    ...['scene.ready root', 'scene.ready group', 'scene.ready inner'],
    ...['object.ready group', 'object.ready inner'],
  ])
  heard.length = 0
  await addObjectFromDescriptorAsync(runtime.scene, box('late', { events }))
  removeObjectById(runtime.scene, 'late')
  // An object added later hears no `scene.ready`, though it listens to it, as that event belongs
  // to the binding of the whole scene. Its `object.dispose` is heard without any waiting after the
  // removal.
  expect(heard).toEqual(['object.ready late', 'object.dispose late'])
  expect(completeContext(runtime.scene).eventBindingRegistry.getBindings('late')).toEqual([])
  heard.length = 0
  runtime.dispose()
  // Polled, since teardown does not wait for the listeners of `scene.dispose`. No `object.dispose`
  // shows up here: the objects go with their scene and not one by one.
  await expect.poll(() => heard).toEqual(['scene.dispose group', 'scene.dispose inner'])
})

// In the second row the scene asks for events and the host refuses them, which shows that the
// host's option outranks the scene's.
test.each<[string, LoadOptions, object]>([
  ['the scene', {}, { interaction: { bindSceneEvents: false } }],
  ['the host', { bindSceneEvents: false }, { interaction: { bindSceneEvents: true } }],
])('%s can switch events off', async (_name, options, sceneConfig) => {
  const runtime = await load(
    [box('a', { events: tell('scene.ready', 'object.ready') })],
    options,
    sceneConfig,
  )
  // The field is undefined and not null, because the handler that binds returns before it ever
  // sets it.
  expect([heard, runtime.eventMechanism]).toEqual([[], undefined])
})

test('entries that say nothing usable are refused by name, and the rest is bound', async () => {
  const warnings = catchWarnings()
  const runtime = await load([
    box('a', {
      events: {
        ' click ': { script: '// a comment is no address' },
        Click: { action: { type: 'tell' } },
        dblclick: { handler: 'open' },
        pointerup: { actions: {} },
        pointerdown: { actions: [{ type: 'tell' }, {}] },
        keydown: { continueOnError: true },
        keyup: { script: 'lib://nowhere' },
      },
    }),
    { objType: 'cylinder', halvixId: 'b', events: tell('click') },
  ])
  const { eventBindingRegistry } = completeContext(runtime.scene)
  // A total of one leaves room only for the `click` of `a` checked next, so the well-formed click
  // of `b` has no binding either.
  expect(eventBindingRegistry.getEventBindingRegistrySnapshot()).toMatchObject({ bindingCount: 1 })
  expect(eventBindingRegistry.getBindings('a', 'click')).toHaveLength(1)
  expect(warnings).toHaveLength(5)
})

// The first action throws but may be passed over, the second has no handler and is skipped with a
// warning, and the third is heard. Only then does the script move the box from 0 to 1. In `keyup`
// the failing action has no such permission, so the dispatch itself rejects.
test('one event runs its actions, then its script; a failing action ends them unless it says otherwise', async () => {
  const actions = [
    { type: 'fail', continueOnError: true },
    { type: 'unknown' },
    { type: 'tell', text: 'first' },
  ]
  const warnings = catchWarnings()
  const runtime = await load([
    box('a', {
      events: {
        click: { actions, script: 'self.moveBy(1)' },
        keyup: { actions: [{ type: 'fail' }, { type: 'tell' }] },
      },
    }),
  ])
  const { manager } = runtime.eventMechanism!
  expect(await manager.dispatchPlatformEvent('a', 'click')).toBe(true)
  expect([heard, runtime.scene.children[0]?.position.x]).toEqual([['first a'], 1])
  await expect(manager.dispatchPlatformEvent('a', 'keyup')).rejects.toThrow('no')
  // An event name that the manager does not know gives false and a warning, where a failing action
  // rejects.
  expect(await manager.dispatchPlatformEvent('a', 'dragstart')).toBe(false)
  expect(warnings).toEqual([
    expect.stringContaining('action failed; continuing'),
    expect.stringContaining('unregistered type'),
    expect.stringContaining('unknown platform event'),
  ])
  // One binding each for `click` and `keyup`. The old ones are released before the records are
  // read again, so the count for `click` is 1 afterwards and not 2.
  expect(await runtime.eventMechanism!.rebind()).toHaveLength(2)
  expect(manager.getActivationRefcount('click')).toBe(1)
})

test('domains bind and run the events of their own objects', async () => {
  catchWarnings()
  registerDomains([
    {
      id: 'quay',
      api: {},
      bindSceneEvents: (_scene, { domainKey }) => void heard.push(`bind ${domainKey}`),
      executeBoundEvent: ({ eventName, payload }) => void heard.push(`${eventName} ${payload}`),
    },
  ])
  const runtime = await load([{ objType: 'domain', domain: 'quay.crane', halvixId: 'crane' }])
  // The record says `quay.crane`, yet the domain is called with the key `quay`.
  expect(heard).toEqual(['bind quay'])
  const { eventBindingRegistry } = completeContext(runtime.scene)
  // Put straight into the registry, for an id that no object in the scene has: the executor kind
  // and the domain key are enough to lead the dispatch to `executeBoundEvent`.
  eventBindingRegistry.addBinding({
    halvixId: 'x',
    eventName: 'click',
    domainKey: 'quay',
    executorKind: 'domain',
  })
  await runtime.eventMechanism!.manager.dispatchPlatformEvent('x', 'click')
  // The dispatch was given no context, hence the null payload.
  expect(heard.at(-1)).toBe('click null')
})

test('bindings are found again by object, event and pass', () => {
  const warnings = catchWarnings()
  const store = createEventBindingStore()
  // A capital letter gets a name refused, while the padded name below is trimmed and taken. The
  // refused one uses up no id, as the next binding is still `eb-1`.
  expect(store.addBinding({ halvixId: 'a', eventName: 'Click' })).toBeNull()
  const add = (halvixId: string, eventName: string, sceneToken?: string) =>
    store.addBinding({ halvixId, eventName, sceneToken })?.id
  expect([add('a', ' click '), add('a', 'keyup', 't'), add('b', 'click', 't'), add('a', 'click')]).toEqual([
    ...['eb-1', 'eb-2', 'eb-3', 'eb-4'],
  ])
  // Grouped by event and not by age: both clicks of `a` come first, then its `keyup`. The second
  // click did not replace the first, so binding an object twice makes it listen twice.
  expect(store.getBindings('a').map(({ id }) => id)).toEqual(['eb-1', 'eb-4', 'eb-2'])
  expect(store.getHalvixIdsWithBindingsForEvent('click')).toEqual(['a', 'b'])
  // Takes `eb-2` and `eb-3`, which carry the token `t`. The clicks of `a` were added without one
  // and stay.
  expect(store.clearBindingsForScene('t')).toBe(2)
  expect(store.getHalvixIdsWithBindingsForEvent('click')).toEqual(['a'])
  store.clearAllEventBindings()
  // Clearing the store does not start the ids over, so an old id cannot come to mean a new
  // binding.
  expect(add('a', 'click')).toBe('eb-5')
  expect(warnings).toHaveLength(1)
})

test('the page is listened to only while something needs it', async () => {
  const page = new EventTarget()
  const listening = new Set<string>()
  // Stands in for the real methods and merely notes the event types, so the set shows what the
  // page is listened to for at any moment.
  page.addEventListener = type => void listening.add(type)
  page.removeEventListener = type => void listening.delete(type)
  const manager = createEventMechanism({ host: { document: page } })
  const listener = () => {}
  // The count for `click` goes 1, 2, 1, so its listener stays. `scene.ready` is no event of the
  // page and adds none. For `keydown` the bindings fall back to 0, but the registered listener
  // still needs the page.
  manager.notifyBindingAdded('click')
  manager.notifyBindingAdded('click')
  manager.notifyBindingRemoved('click')
  manager.notifyBindingAdded('scene.ready')
  manager.registerGlobalListener('keydown', listener)
  manager.notifyBindingAdded('keydown')
  manager.notifyBindingRemoved('keydown')
  expect([...listening]).toEqual(['click', 'keydown'])
  manager.notifyBindingRemoved('click')
  manager.unregisterGlobalListener('keydown', listener)
  expect(listening.size).toBe(0)
  manager.notifyBindingAdded('click')
  manager.dispose()
  // Disposal drops the page listener although a `click` binding is still counted, and the manager
  // takes no new listeners afterwards.
  expect([listening.size, manager.registerGlobalListener('keydown', listener)]).toEqual([0, false])
})

test('a pick finds an object where it is, though no frame has shown it there yet', async () => {
  const { scene } = await load([box('a')])
  const [object] = scene.children
  const canvas = { getBoundingClientRect: () => ({ left: 0, top: 0, width: 100, height: 100 }) }
  const camera = new OrthographicCamera(-5, 5, 5, -5)
  // On a canvas 100 wide, 80 is 0.6 of the way from the centre to the right edge. The camera sees
  // 5 units to each side, so the ray runs at x = 3 and misses a box at the origin.
  const pick = () => pickObjectAtPointer({ clientX: 80, clientY: 50 }, canvas as HTMLElement, camera, scene)
  expect(pick()).toBeNull()
  // Moves the box into the ray without rendering, so its world matrix is out of date until the
  // pick itself brings it up to date.
  object!.position.set(3, 0, -9)
  expect(pick()).toBe(object)
})

test('a pick goes through what lets it through, to whoever listens', () => {
  const object = (halvixId: string, parent?: Object3D, fields = {}) => {
    const made = new Object3D()
    parent?.add(made)
    return registerObject(made, { halvixId, objType: 'box', ...fields })
  }
  const group = object('group', undefined, { pickThroughRaycast: true })
  const [front, deep, behind] = [object('front', group), object('deep', group), object('behind')]
  const pick = (hits: Object3D[], listener?: Object3D) => choosePickedObject(hits, hit => hit === listener)
  // `front` is nearer, but both are inside the transparent group, where a listener wins. With no
  // listener, the next line falls back to the nearest one inside.
  expect(pick([front, deep, behind], deep)).toBe(deep)
  expect(pick([front, deep, behind])).toBe(front)
  // `behind` stands first here and belongs to no transparent group, so it blocks the pick,
  // whatever listens further back.
  expect(pick([behind, deep], deep)).toBe(behind)
  expect(pick([group, behind])).toBe(behind)
  expect(pick([])).toBeNull()

  const panel = object('panel', undefined, { objType: 'infoPanel' })
  const face = object('face', panel)
  const idFor = (eventName: string) => resolveHalvixIdFromObject(face, eventName, new Group())
  // Nothing listens in either case. Hovering goes to the panel around the face, while a click
  // falls to the nearest object with an id.
  expect([idFor('pointerover'), idFor('click')]).toEqual(['panel', 'face'])
})
