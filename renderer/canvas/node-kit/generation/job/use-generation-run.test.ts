import { expect, test, vi } from 'vitest'
import { useGenerationRun } from './use-generation-run.ts'

function open(requestId?: string) {
  const functions: Record<string, () => unknown> = {}
  const register = ({ name, execute }: { name: string; execute: () => unknown }) =>
    (functions[name] = execute)
  const cancel = vi.fn()
  const run = useGenerationRun({ outputs: {}, nodeTools: { register } } as never, {
    cancel,
    extraStatus: () => ({ requestId }),
  })
  return { run, functions, cancel }
}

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
  const { run, functions } = open(task)
  await expect(run.run(() => Promise.reject(error))).rejects.toBe(error)
  expect(functions.getGenerationStatus!()).toMatchObject({ status: outcome, error: run.problem.value!.text })
  expect([run.outcome.value, run.cancelled.value]).toEqual([outcome, cancelled])
  expect(run.problem.value!.text).toBeTruthy()
})

test('a job that is cancelled while it is submitted tells its cost once', async () => {
  const { run } = open()
  const charged = failing({
    message: '生成已取消 · 本次已扣 3 积分。',
    name: 'AbortError',
    generationCancelled: true,
  })
  await expect(run.run(() => Promise.reject(charged), { isNew: true })).rejects.toBe(charged)
  expect(run.problem.value).toEqual({ text: charged.message, billing: '' })
})

test('a second run leaves the first alone', async () => {
  const { run, functions, cancel } = open()
  expect(functions.cancelGeneration!()).toMatchObject({ status: 'idle', cancellationRequested: false })
  const first = Promise.withResolvers<void>()
  const done = run.run(() => first.promise)
  await expect(run.run(async () => {})).rejects.toThrow('节点正在生成')
  expect(functions.cancelGeneration!()).toMatchObject({ status: 'running', cancellationRequested: true })
  expect(cancel).toHaveBeenCalledOnce()
  first.resolve()
  await done
  expect(run.outcome.value).toBe('succeeded')
})
