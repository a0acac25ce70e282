/*
 * Checks how many streams withStreamSlot lets run at once, and that waiting ones start when a slot
 * is freed. Each fake stream notes its name when it starts and runs until its entry in the list of
 * ends is called, so the tests decide when a slot comes free.
 */
import { expect, test } from 'vitest'
import { type StreamSort, withStreamSlot } from './stream-budget.ts'

test('a fifth stream waits for its turn, and one that was given up takes none', async () => {
  const started: string[] = []
  const ends: (() => void)[] = []
  const stream = (name: string, signal?: AbortSignal) =>
    withStreamSlot(() => {
      started.push(name)
      return new Promise<void>(resolve => ends.push(resolve))
    }, signal)

  const first = ['a', 'b', 'c', 'd'].map(name => stream(name))
  const impatient = new AbortController()
  const givenUp = stream('impatient', impatient.signal)
  const fifth = stream('e')
  // Aborted while still queued: its promise rejects with the abort's own reason, and its name
  // never appears among the started.
  impatient.abort(new Error('enough'))
  await expect(givenUp).rejects.toThrow('enough')
  expect(started).toEqual(['a', 'b', 'c', 'd'])

  ends[0]!()
  await first[0]
  await expect.poll(() => started.at(-1)).toBe('e')
  // The first is ended a second time, which does nothing to a settled promise.
  for (const end of ends) end()
  await Promise.all([...first, fifth])
  // Runs only if the earlier streams have given their slots back.
  await withStreamSlot(async () => started.push('later'))
  expect(started).toEqual(['a', 'b', 'c', 'd', 'e', 'later'])
})

test('beside three that only listen, two pieces of work go on', async () => {
  const started: string[] = []
  const ends: (() => void)[] = []
  const stream = (name: string, sort?: StreamSort) =>
    withStreamSlot(
      () => {
        started.push(name)
        return new Promise<void>(resolve => ends.push(resolve))
      },
      undefined,
      sort,
    )

  const listening = ['agent', 'outside', 'chat'].map(name => stream(name, 'listening'))
  const working = ['text', 'film', 'next film'].map(name => stream(name))
  // Read without awaiting anything, so a stream with a free slot must start within the call
  // itself.
  expect(started).toEqual(['agent', 'outside', 'chat', 'text', 'film'])
  // The fifth to start was “film”, which is also the second of the working ones.
  ends[4]!()
  await working[1]
  await expect.poll(() => started.at(-1)).toBe('next film')
  for (const end of ends) end()
  await Promise.all([...listening, ...working])
})
