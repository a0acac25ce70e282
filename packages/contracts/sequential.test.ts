import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import {
  everyAsync,
  filterAsync,
  findAsync,
  flatMapAsync,
  mapAsync,
  reduceAsync,
  someAsync,
} from './sequential.ts'

test('works on one element at a time and stops where the answer is known', async () => {
  const log: string[] = []
  const over = (least: number) => async (value: number) => {
    log.push(`in ${value}`)
    await nextTurn()
    log.push(`out ${value}`)
    return value > least
  }
  expect(await someAsync([1, 2, 3], over(1))).toBe(true)
  expect(log).toEqual(['in 1', 'out 1', 'in 2', 'out 2'])
  expect(await everyAsync([1, 2, 3], over(1))).toBe(false)
  expect(await findAsync([1, 2, 3], over(1))).toBe(2)
  expect(log).toHaveLength(4 + 2 + 4)
  expect(await filterAsync([1, 2, 3], over(1))).toEqual([2, 3])
})

test('gives what the plain list operations give, also for sparse lists', async () => {
  const list = [1, , 3]
  const pair = (value: number | undefined, index: number) => [value, [index]]
  expect(await mapAsync(list, async (...args) => pair(args[0], args[1]))).toEqual(list.map(pair))
  expect(await flatMapAsync(list, async (...args) => pair(args[0], args[1]))).toEqual(list.flatMap(pair))
  expect(await findAsync(list, async value => value === undefined)).toBeUndefined()
  expect(await reduceAsync([1, 2, 3], async (total, value) => `${total}${value}`, '')).toBe('123')
})
