import { expect, test } from 'vitest'
import { belongsInSight, sightChanges } from './sight.ts'

const view = { x: -100, y: 0, zoom: 0.5, width: 1000, height: 800, moves: false }
const at = (x: number, inSight = false, width = 100) => ({ box: { x, y: 0, width, height: 100 }, inSight })

test.for([
  { name: 'just beside the view', thing: at(2600), resting: true, moving: true },
  { name: 'a swipe away', thing: at(3000), resting: true, moving: false },
  { name: 'left behind', thing: at(-3000, true), resting: false, moving: true },
  { name: 'with both ends far outside', thing: at(-9000, false, 18_000), resting: true, moving: true },
])('in sight or not: $name', ({ thing, resting, moving }) => {
  expect([false, true].map(moves => belongsInSight(thing, { ...view, moves }))).toEqual([resting, moving])
})

test('what is in the view never waits; the rest comes a few at a time, the nearest first', () => {
  const beside = [at(4000), at(2500), at(3000), at(3500, true)]
  expect(sightChanges(beside, view, 2)).toEqual({ now: [at(2500), at(3000)], pending: true })
  const inView = [at(500), at(1000), at(1500)]
  expect(sightChanges([...beside, ...inView], view, 2).now).toEqual(expect.arrayContaining(inView))
})
