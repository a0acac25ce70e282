import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Shell } from '#shell/shell'
import { createClosing } from './closing.ts'
import { fakeWindow } from './fake-window.ts'
import { createSaveBarrier } from './save-barrier.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function desk(answer: Promise<number>) {
  const { window, page, raise, log } = fakeWindow()
  const note = (text: string) => () => void log.push(text)
  const shell = {
    onAllWindowsClosed: () => () => {},
    onQuitRequest: () => () => {},
    quit: note('quit'),
    ask: () => log.push('ask') && answer,
  } as Partial<Shell> as Shell
  Object.assign(window, { onClose: () => () => {}, restore() {}, show() {}, focus() {} })
  const save = createSaveBarrier(page)
  save.ready()
  const closing = createClosing({
    shell,
    window,
    save,
    stop: async () => note('stop')(),
    directory: '/none',
    outlivesWindow: false,
  })
  return { ...closing, raise, log }
}

test.each([
  ['stays silent', [], ['ask', 'destroy', 'stop', 'quit']],
  ['comes back at once', ['responsive'], []],
] as const)('a page that hangs and %s', async (_, then, rest) => {
  const { raise, log } = desk(Promise.resolve(1))
  raise('unresponsive')
  for (const event of then) raise(event)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(log).toEqual(rest)
})

test('a quit while the question about a page that hangs is open joins it', async () => {
  const answer = Promise.withResolvers<number>()
  const { raise, log, quit } = desk(answer.promise)
  raise('unresponsive')
  await vi.advanceTimersByTimeAsync(30_000)
  const quitting = quit()
  await vi.advanceTimersByTimeAsync(0)
  expect(log).toEqual(['ask', 'disable'])
  answer.resolve(1)
  await quitting
  expect(log.slice(2)).toEqual(['destroy', 'stop', 'quit'])
})
