/*
 * Checks with fake timers that `waitForNodeBody` clears its time limit once the body is there.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { openTestGraph, textNode } from '#renderer/canvas/core/testing/test-graph'
import { useNodeBodyState, waitForNodeBody } from './node-bodies.ts'

vi.useFakeTimers()
afterEach(vi.clearAllTimers)

test('who has waited for a body holds nothing of its canvas', async () => {
  const body = ref<string>()
  using canvas = openTestGraph([textNode('a')], graph => useNodeBodyState(graph, 'a', () => body.value))
  const waits = waitForNodeBody(canvas.graph, 'a')
  // The limit is set before the wait first yields, so it already counts here.
  expect(vi.getTimerCount()).toBe(1)
  // Empty text means loaded without error; undefined would mean still loading.
  body.value = ''
  await waits
  expect(vi.getTimerCount()).toBe(0)
})
