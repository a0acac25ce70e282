import { expect, test } from 'vitest'
import { type StreamSort, withStreamSlot } from './stream-budget.ts'

test('a fourth piece of work waits for its turn, and one that was given up takes none', async () => {
  const started: string[] = []
  const ends: (() => void)[] = []
  const stream = (name: string, signal?: AbortSignal) =>
    withStreamSlot(() => {
      started.push(name)
      return new Promise<void>(resolve => ends.push(resolve))
    }, signal)

  const first = ['a', 'b', 'c'].map(name => stream(name))
  const impatient = new AbortController()
  const givenUp = stream('impatient', impatient.signal)
  const fourth = stream('d')
  impatient.abort(new Error('enough'))
  await expect(givenUp).rejects.toThrow('enough')
  expect(started).toEqual(['a', 'b', 'c'])

  ends[0]!()
  await first[0]
  await expect.poll(() => started.at(-1)).toBe('d')
  for (const end of ends) end()
  await Promise.all([...first, fourth])
  await withStreamSlot(async () => started.push('later'))
  expect(started).toEqual(['a', 'b', 'c', 'd', 'later'])
})

test('what only listens and what works take no place from each other', async () => {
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
  const working = ['text', 'film', 'sound', 'next film'].map(name => stream(name))
  expect(started).toEqual(['agent', 'outside', 'chat', 'text', 'film', 'sound'])
  ends[0]!()
  await listening[0]
  expect(started).not.toContain('next film')
  ends[4]!()
  await working[1]
  await expect.poll(() => started.at(-1)).toBe('next film')
  for (const end of ends) end()
  await Promise.all([...listening, ...working])
})
