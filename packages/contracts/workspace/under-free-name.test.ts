/*
 * Runs several writers against one in-memory store to check which refusals lead to another name.
 */
import { expect, test } from 'vitest'
import { failure } from '#contracts/errors'
import { freeName } from './asset-name.ts'
import { underFreeName } from './under-free-name.ts'

test('writers who choose names at the same moment replace nothing, and all of them get one', async () => {
  const stored = new Map<string, number>()
  const write = (writer: number) => async (name: string) => {
    await Promise.resolve()
    // Nothing is awaited between this check and `set`, so no other writer can come between them.
    if (stored.has(name)) throw failure('taken', 409)
    stored.set(name, writer)
  }
  const findFree = async () => freeName('a.png', new Set(stored.keys()))
  // All four look for a name before any write runs, so each starts with "a.png" and three are
  // refused.
  await Promise.all([1, 2, 3, 4].map(writer => underFreeName(findFree, write(writer))))
  expect([...stored.keys()].sort()).toEqual(['a (2).png', 'a (3).png', 'a (4).png', 'a.png'])
  expect(new Set(stored.values()).size).toBe(4)
})

test('what is refused for another reason is not tried under all names', async () => {
  const refuse = (status: number) =>
    underFreeName(
      () => 'a.png',
      () => Promise.reject(failure('no', status)),
    )
  // `findFree` gives "a.png" again after the 409, so the error is thrown instead of looping.
  await expect(refuse(409)).rejects.toThrow('no')
  await expect(refuse(507)).rejects.toThrow('no')
})
