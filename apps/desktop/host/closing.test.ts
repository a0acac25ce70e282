/*
 * Checks on fake timers what follows when a page stops responding, with one shared log that shows
 * the order of the steps.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Shell } from '#shell/shell'
import { createClosing } from './closing.ts'
import { fakeWindow } from './fake-window.ts'
import { createSaveBarrier } from './save-barrier.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test.each([
  ['stays silent', [], ['ask', 'destroy', 'stop', 'quit']],
  ['comes back at once', ['responsive'], []],
] as const)('a page that hangs and %s', async (_, then, rest) => {
  const { window, page, raise, log } = fakeWindow()
  const note = (text: string) => () => void log.push(text)
  const shell = {
    onAllWindowsClosed: () => () => {},
    onQuitRequest: () => () => {},
    quit: note('quit'),
    // `push` returns the new length, which is at least 1, so the `&&` yields 1 as the answer.
    ask: async () => log.push('ask') && 1,
  } as Partial<Shell> as Shell
  Object.assign(window, { onClose: () => () => {}, restore() {}, show() {}, focus() {} })
  const save = createSaveBarrier(page)
  save.ready()
  createClosing({
    shell,
    window,
    save,
    stop: async () => note('stop')(),
    directory: '/none',
    outlivesWindow: false,
  })
  raise('unresponsive')
  // In the second row the page recovers before any fake time passes, so the full minute must leave
  // the log empty.
  for (const event of then) raise(event)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(log).toEqual(rest)
})
