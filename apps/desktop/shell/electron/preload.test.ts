/*
 * Runs the generated preload source as a script, with a fake `electron` module, and follows
 * questions, replies and pushed messages through it.
 */
import { Script } from 'node:vm'
import { expect, test, vi } from 'vitest'
import { preloadSource, type Reply } from './preload.ts'

test('a page’s first script is one file that publishes, asks, and fails in the app’s own words', async () => {
  const published: Record<string, { ask(): Promise<unknown>; heard: unknown[] }> = {}
  const listeners: Record<string, (...args: unknown[]) => void> = {}
  // Taken in order: the first question gets 7, the second the failure.
  const replies: Reply[] = [{ result: 7 }, { error: '剪贴板内容过大' }]
  const invoke = vi.fn(async () => replies.shift())
  const modules: Record<string, unknown> = {
    electron: {
      contextBridge: {
        exposeInMainWorld: (name: string, members: never) => (published[name] = members),
      },
      ipcRenderer: { invoke, on: (name: string, listener: never) => (listeners[name] = listener) },
    },
  }
  // Goes into the source as text, so it may use its argument but no variable of this test.
  const source = preloadSource(transport => {
    const heard: unknown[] = []
    transport.on('push', value => heard.push(value))
    transport.publish('app', { ask: () => transport.request('question', 1, 'two'), heard })
  })
  // The wrapping function supplies the `require` that the source expects.
  new Script(`(require => { ${source} })`).runInThisContext()((name: string) => modules[name])

  expect(await published.app!.ask()).toBe(7)
  expect(invoke).toHaveBeenCalledWith(expect.any(String), 'question', [1, 'two'])
  // The anchors prove that nothing is added around the message.
  await expect(published.app!.ask()).rejects.toThrow(/^剪贴板内容过大$/)
  listeners.push!({ sender: 'electron' }, 'news')
  expect(published.app!.heard).toEqual(['news'])
})
