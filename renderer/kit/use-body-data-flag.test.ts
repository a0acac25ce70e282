/*
 * Checks that two holders of one name share a single mark on the body, counted across effect
 * scopes, with a set in place of the body's attributes.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { useBodyDataFlag } from './use-body-data-flag.ts'

afterEach(() => vi.unstubAllGlobals())

test('the mark stays until its last holder lets go', () => {
  const marks = new Set<string>()
  const toggleAttribute = (name: string, on: boolean) => (on ? marks.add(name) : marks.delete(name))
  vi.stubGlobal('document', { body: { toggleAttribute } })
  const flag = ref(true)
  const [first, second] = [effectScope(), effectScope()]
  first.run(() => useBodyDataFlag('sheet', flag))
  second.run(() => useBodyDataFlag('sheet', () => true))
  expect([...marks]).toEqual(['data-sheet'])
  second.stop()
  expect(marks.size).toBe(1)
  // The second holder is gone, so this takes the count from 1 to 0. The watcher runs
  // synchronously, so no tick is awaited.
  flag.value = false
  expect(marks.size).toBe(0)
  flag.value = true
  // Stopping a scope whose flag is still true has to release its hold too.
  first.stop()
  expect(marks.size).toBe(0)
})
