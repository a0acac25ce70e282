import { expect, test } from 'vitest'
import { widestLane } from './free-lanes.ts'

const lane = (left: number, width: number) => ({ left, width })

test.each([
  ['between two', [lane(700, 400), lane(0, 200)], lane(200, 500)],
  ['behind two that overlap', [lane(100, 300), lane(200, 100)], lane(400, 610)],
  ['the first of two equal ones', [lane(410, 200)], lane(10, 400)],
  ['all, where nothing is free', [lane(0, 2000)], lane(10, 1000)],
])('the widest lane is %s', (_, obstacles, widest) =>
  expect(widestLane(lane(10, 1000), obstacles)).toEqual(widest),
)
