/*
 * Drives `runRecordAnimations` by hand on a bare Object3D and compares where the object ends up.
 * The table follows x alone through the timing rules; the other tests cover a record that is
 * passed over and several entries on one object. No scene or clock is needed, as the record sits
 * in `userData.objJson` and time comes in as deltas.
 */
import { Object3D } from 'three'
import { expect, test } from 'vitest'
import { runRecordAnimations } from './record-animations.ts'

/** Where an object is after each of these moments, in seconds. */
function run(animations: unknown, moments: number[], fields = {}) {
  const object = new Object3D()
  object.userData.objJson = { animations, ...fields }
  let now = 0
  // Moments count from the start and must ascend, since each call is given only the difference
  // from the one before.
  return moments.map(moment => {
    runRecordAnimations(object, moment - now)
    now = moment
    return object.position.toArray().map(value => Math.round(value * 1000) / 1000)
  })
}

/**
 * Without a duration the default of 1000 ms holds, so x is 5 after half a second.
 */
const slide = { type: 'tween', to: { x: 10 } }

test.each([
  ['ends where it should', slide, [0.5, 1, 3], [5, 10, 10]],
  ['waits', { ...slide, delay: 500 }, [0.5, 1], [0, 5]],
  ['comes back', { ...slide, repeat: 1, yoyo: true }, [0.5, 1, 1.5, 2, 9], [5, 10, 5, 0, 0]],
  ['goes on for ever', { ...slide, repeat: true }, [0.5, 1, 1.25, 100.5], [5, 10, 2.5, 5]],
  ['starts elsewhere', { ...slide, from: { x: 4 }, duration: 'abc' }, [0.5], [7]],
  ['is off', { ...slide, enabled: false }, [1], [0]],
  ['follows an expression', { type: 'expression', expressions: { x: 'sin(t) * 2' } }, [Math.PI / 2], [2]],
  ['keeps an axis that fails', { type: 'expression', value: ['nonsense(', 't'] }, [1], [0]],
])('an animation that %s', (_what, entry, moments, expected) => {
  expect(run(entry, moments).map(([x]) => x)).toEqual(expected)
})

test('a model whose clips play alone keeps its record still', () => {
  expect(run(slide, [1], { animationMode: 'mixer' })).toEqual([[0, 0, 0]])
})

test('an endless turn, beside a tween of another property', () => {
  const object = new Object3D()
  object.userData.objJson = {
    animations: [
      { type: 'rotate', axis: 'rotationZ', speed: -2 },
      { type: 'transform', property: 'scale', to: { scaleX: 3 } },
      { type: 'rotate' },
    ],
  }
  // Half a second at speed -2 turns z by -1, the tween is halfway from 1 to 3 on x, and the last
  // entry has no speed and so leaves y at 0.
  runRecordAnimations(object, 0.5)
  expect([object.rotation.z, object.rotation.y, ...object.scale]).toEqual([-1, 0, 2, 1, 1])
})
