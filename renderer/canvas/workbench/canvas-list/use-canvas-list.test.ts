/*
 * Runs useCanvasList against a test server with canvases that refuse to open, and checks which
 * files the project ends up with.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { createScopedWorkspaceFileClient } from '#renderer/files'
import { setWorkspaceSession } from '#renderer/scope'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { openPageOn } from '#tests/support/page-on-server'
import type { OpenCanvases } from './open-canvases.ts'
import { useCanvasList } from './use-canvas-list.ts'

const runtime = await startTestRuntime()
openPageOn(runtime)
setWorkspaceSession('user:local')
afterAll(async () => {
  vi.unstubAllGlobals()
  await runtime.stop()
})

test.each([
  ['is left while it opens', new DOMException('画布已关闭', 'AbortError'), ['画布1.json']],
  ['is damaged', new Error('画布文件格式无效'), ['画布1.json', '画布2.json']],
])('a project whose only canvas %s', async (_what, error, canvases) => {
  const directory = 'quorvex:user:local'
  // Every show fails. A cancellation ends the loading at once; another error makes showFirst add
  // 画布2.json, whose show fails too, so the first error reaches loadError.
  const open = { shown: ref(''), show: () => Promise.reject(error), isOpen: () => false }
  const list = useCanvasList(directory, open as unknown as OpenCanvases)
  // Loading starts unawaited inside useCanvasList; loadError is set last, when no more files will
  // be made.
  await expect.poll(() => list.loadError.value).not.toBe('')
  const { entries } = await createScopedWorkspaceFileClient(directory).list()
  expect(entries.map(({ path }) => path)).toEqual(canvases)
})
