/*
 * Checks how `MediaJobs` shares, queues, confirms and ends work. `heldWork` stands in for a tool
 * run: it records the signal of each start and stays pending until `finish` or an abort, so a test
 * decides the order of events.
 */
import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { MediaJobs } from './media-jobs.ts'

/** Work that ends when told to, or with its signal. */
function heldWork() {
  const started: AbortSignal[] = []
  const { promise, resolve } = Promise.withResolvers<string>()
  const work = (signal: AbortSignal) => {
    started.push(signal)
    return Promise.race([
      promise,
      new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason))),
    ])
  }
  return { work, started, finish: () => resolve('done') }
}

test('equal requests share one job, which lives as long as somebody waits', async () => {
  const jobs = new MediaJobs(1)
  const { work, started, finish } = heldWork()
  const first = new AbortController()
  const leaving = jobs.run('a', work, { signal: first.signal })
  const staying = jobs.run('a', work)
  // Lets the job pass its first await and its place in the queue, so that the work has started
  // before the reader leaves.
  await wait()
  first.abort()
  await expect(leaving).rejects.toThrow()
  // One entry shows that the second request started nothing; `false` shows that the job outlived
  // its first reader.
  expect(started.map(signal => signal.aborted)).toEqual([false])
  finish()
  expect(await staying).toBe('done')
  expect(jobs.size).toBe(0)
})

test('a job without readers ends, and the next one waits for its end', async () => {
  // With two places free, only the shared key can make the second job wait.
  const jobs = new MediaJobs(2)
  const log: string[] = []
  const slowToEnd = async (signal: AbortSignal) => {
    log.push('start')
    await once(signal, 'abort')
    await wait(5)
    log.push('end')
  }
  const reader = new AbortController()
  const given = jobs.run('a', slowToEnd, { signal: reader.signal })
  await wait()
  reader.abort()
  await expect(given).rejects.toThrow()
  await jobs.run('a', async () => void log.push('next'))
  expect(log).toEqual(['start', 'end', 'next'])
})

test('a waiting job whose reader leaves never starts, and its place goes to the next', async () => {
  const jobs = new MediaJobs(1)
  const first = heldWork()
  const second = heldWork()
  const third = heldWork()
  const reader = new AbortController()
  // `a` takes the only place, and `c` queues ahead of `b`.
  const results = [jobs.run('a', first.work), jobs.run('c', third.work)]
  const left = jobs.run('b', second.work, { signal: reader.signal })
  await wait()
  reader.abort()
  await expect(left).rejects.toThrow()
  first.finish()
  third.finish()
  expect(await Promise.all(results)).toEqual(['done', 'done'])
  expect(second.started).toEqual([])
})

test('nothing is written for readers who may no longer have it', async () => {
  const jobs = new MediaJobs(1)
  const written: string[] = []
  const work = async (_: AbortSignal, confirm: () => Promise<void>) => {
    await confirm()
    written.push('file')
  }
  const refuse = () => {
    throw new Error('changed')
  }
  await expect(jobs.run('a', work, { check: refuse })).rejects.toThrow('changed')
  expect(written).toEqual([])
  // The refusing reader is asked first, then the other allows the write. The first is still
  // rejected, as each reader is checked again once the result is there.
  const both = await Promise.allSettled([jobs.run('a', work, { check: refuse }), jobs.run('a', work)])
  expect(both.map(({ status }) => status)).toEqual(['rejected', 'fulfilled'])
  expect(written).toEqual(['file'])
})

test('a job ends with its time and with the pool', async () => {
  const timed = new MediaJobs(1, { timeoutMs: 20 })
  await expect(timed.run('a', heldWork().work)).rejects.toMatchObject({ name: 'TimeoutError' })
  // The expectation is attached before `stop`, so the rejection has a handler when it comes.
  const stopped = expect(timed.run('b', heldWork().work)).rejects.toThrow()
  await timed.stop()
  await stopped
  // A stopped pool refuses new work at once, before any job is made.
  await expect(timed.run('c', heldWork().work)).rejects.toThrow()
})
