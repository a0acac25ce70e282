import { expect, test } from 'vitest'
import { lateTurns, type Late } from './late-turns.ts'

const view = { x: -1000, y: 0, zoom: 0.5, width: 1000, height: 800 }
const at = (id: string, x: number, also?: Partial<Late>): Late => ({
  id,
  box: { x, y: 0, width: 100, height: 100 },
  asked: false,
  selected: false,
  ...also,
})

test('bodies come at once where somebody needs them, and the others by their distance from the view', () => {
  const late = [
    at('asked', 90_000, { asked: true }),
    at('far', 8000),
    at('beside', 4400),
    at('selected', -9000, { selected: true }),
    at('a little further', 4600),
    at('in view', 2500),
  ]
  expect(lateTurns(late, view)).toEqual({
    now: ['in view', 'beside', 'selected', 'asked'],
    later: ['a little further', 'far'],
  })
})
