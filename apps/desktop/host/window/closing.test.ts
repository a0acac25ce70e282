import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Shell } from '#shell/shell'
import { createClosing } from './closing.ts'
import { fakeWindow } from './fake-window.ts'
import { createSaveBarrier } from './save-barrier.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function desk(answer: Promise<number>) {
  const { window, page, raise, log, lastId } = fakeWindow()
  const note = (text: string) => () => void log.push(text)
  const ask = vi.fn<Shell['ask']>(() => (log.push('ask'), answer))
  const shell = {
    ask,
    onAllWindowsClosed: () => () => {},
    onQuitRequest: () => () => {},
    quit: note('quit'),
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
  const refuse = (message: string) => save.complete(lastId(), false, message)
  return { ...closing, raise, log, ask, refuse }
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

test('the question says in the page’s own words why it can’t close yet', async () => {
  const { quit, refuse, ask } = desk(Promise.resolve(0))
  const quitting = quit()
  await vi.advanceTimersByTimeAsync(0)
  const message = '“海浪”还在等“狐狸”。现在离开，它不会生成，也不扣费。'
  refuse(message)
  await quitting
  expect(ask).toHaveBeenCalledWith(expect.objectContaining({ message }))
})
