import { expect, test } from 'vitest'
import { nearnessOf, sightChanges, type Nearness } from './sight.ts'

const view = { x: -100, y: 0, zoom: 0.5, width: 1000, height: 800, moves: false }
const at = (x: number, nearness: Nearness = 'far', width = 100) => ({
  box: { x, y: 0, width, height: 100 },
  nearness,
})

test.for([
  { name: 'just beside the view', thing: at(2600), resting: 'near', moving: 'near' },
  { name: 'a swipe away', thing: at(3000), resting: 'around', moving: 'far' },
  { name: 'left behind', thing: at(-3000, 'near'), resting: 'far', moving: 'near' },
  { name: 'with both ends far outside', thing: at(-9000, 'far', 18_000), resting: 'near', moving: 'near' },
])('$name', ({ thing, resting, moving }) => {
  expect([nearnessOf(thing, view), nearnessOf(thing, { ...view, moves: true })]).toEqual([resting, moving])
})

test('what is in the view never waits; the rest comes a few at a time, the nearest first', () => {
  const beside = [at(4000), at(2500), at(3000), at(3500, 'around')]
  expect(sightChanges(beside, view, 2)).toEqual({ now: [at(2500), at(3000)], pending: true })
  const inView = [at(500), at(1000), at(1500)]
  expect(sightChanges([...beside, ...inView], view, 2).now).toEqual(expect.arrayContaining(inView))
})
