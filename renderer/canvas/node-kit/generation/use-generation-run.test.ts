import { expect, test } from 'vitest'
import { useGenerationRun } from './use-generation-run.ts'

const abort = new DOMException('aborted', 'AbortError')
const failing = (error: object) => Object.assign(new Error('坏了'), error)

test.each([
  ['a job that is known may still be there', abort, 'id', 'pending', false],
  ['stopped before it was ordered', abort, undefined, 'failed', true],
  [
    'cancelled by the service',
    failing({ name: 'AbortError', generationCancelled: true }),
    'id',
    'failed',
    true,
  ],
  ['perhaps ordered', failing({ generationPending: true }), undefined, 'pending', false],
  ['refused', failing({ status: 402 }), undefined, 'failed', false],
])('%s', async (_case, error, task, outcome, cancelled) => {
  const run = useGenerationRun(() => task)
  await run.run(() => Promise.reject(error))
  expect([run.outcome.value, run.cancelled.value]).toEqual([outcome, cancelled])
  expect(run.problem.value!.text).toBeTruthy()
})

test('a second run leaves the first alone', async () => {
  const run = useGenerationRun(() => undefined)
  const first = Promise.withResolvers<void>()
  const done = run.run(() => first.promise)
  await expect(run.run(async () => {})).rejects.toThrow('节点正在生成')
  first.resolve()
  await done
  expect(run.outcome.value).toBe('succeeded')
})
