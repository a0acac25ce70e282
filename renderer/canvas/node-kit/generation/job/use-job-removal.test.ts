import { expect, test } from 'vitest'
import { ref, shallowRef } from 'vue'
import type { GenerationPhase } from '#contracts/generation/generation-rules'
import type { EndingJob } from '#renderer/canvas/core/node/node-events'
import { noJob } from './job.ts'
import type { GenerationRun } from './use-generation-run.ts'
import { useJobRemoval } from './use-job-removal.ts'

/** A node that generates. It is bound to its job before the order goes out. */
function open(phase: GenerationPhase, isBound: boolean) {
  const handlers = {} as { leave: () => EndingJob | undefined; delete: () => Promise<void> }
  const nodeEvent = { on: (name: 'leave', handler: () => undefined) => void (handlers[name] = handler) }
  const job = shallowRef({ ...noJob, phase })
  const [generating, pending] = [ref(true), ref(isBound)]
  const cancel = () => void (generating.value = pending.value = false)
  const run = { job, generating } as unknown as GenerationRun
  useJobRemoval({ nodeEvent } as never, { run, pending, cancel })
  return { ...handlers, pending, generating }
}

test.each<[GenerationPhase, boolean, EndingJob]>([
  ['submitting', false, 'free'],
  ['submitting', true, 'sent'],
  ['confirming', true, 'sent'],
  ['queued', true, 'sent'],
  ['cancelling', true, 'sent'],
  ['running', true, 'paid'],
])('a node whose job is %s, and bound: %s, may leave as "%s"', async (phase, isBound, ending) => {
  const node = open(phase, isBound)
  expect(node.leave()).toBe(ending)
  await node.delete()
  expect(node.generating.value).toBe(false)
})

test('a result that is being saved keeps its node', () => {
  expect(open('saving', true).leave).toThrow('生成结果正在保存，请稍后删除节点')
})

test('who agreed to delete a node for nothing doesn’t pay for an order that has gone out since', async () => {
  const node = open('submitting', false)
  expect(node.leave()).toBe('free')
  node.pending.value = true
  await expect(node.delete()).rejects.toThrow('节点正在处理任务')
  expect(node.generating.value).toBe(true)
})
