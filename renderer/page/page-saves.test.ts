/*
 * Checks how save handlers and those who ask for a save meet across a stubbed
 * `window.quorDesktop`. Handlers given to `onPageSave` land in a collection that each test owns,
 * and the test then plays the host by running them itself or through `flushSave`. What a handler
 * fails with has to survive `structuredClone` on the way.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { failure } from '#contracts/errors'
import { onPageSave, savePage } from './page-saves.ts'

afterEach(() => vi.unstubAllGlobals())

test('a save knows whether the page stays', async () => {
  const handlers = new Set<() => unknown>()
  // `savePage` keeps its flag up only while `flushSave` is being called, so the handlers must
  // start before the first await; one begun later would hear false for `stays`.
  const flushSave = async () => void (await Promise.all([...handlers].map(async handler => handler())))
  vi.stubGlobal('window', {
    quorDesktop: { registerSaveHandler: (handler: () => unknown) => void handlers.add(handler), flushSave },
  })
  const heard: boolean[] = []
  onPageSave(({ stays }) => heard.push(stays))
  await savePage() // to another page of the studio
  await flushSave() // the host is about to close the window
  expect(heard).toEqual([true, false])
})

test('what a save answers or fails with gets to the host’s world', async () => {
  const handlers: Array<() => unknown> = []
  const registerSaveHandler = (handler: () => unknown) => handlers.push(handler)
  vi.stubGlobal('window', { quorDesktop: { registerSaveHandler } })
  onPageSave(async () => () => 'no clone of a function')
  onPageSave(() => Promise.reject(new DOMException('上传已取消', 'AbortError')))
  onPageSave(() => {
    throw { message: 'Disk full', retry: () => {} }
  })
  const [saved, aborted, failed] = await Promise.allSettled(handlers.map(async handler => handler()))
  expect(saved).toEqual({ status: 'fulfilled', value: undefined })
  for (const [end, message] of [
    [aborted, '上传已取消'],
    [failed, 'Disk full'],
  ] as const) {
    // Cloning throws on an object that holds a function, so the failure with `retry` gets through
    // here because `settle` puts its message into a plain `Error`.
    const { reason } = end as PromiseRejectedResult
    expect(structuredClone(reason)).toEqual(new Error(message))
  }
})

test('who saves hears what the failure knows', async () => {
  const handlers: Array<() => unknown> = []
  // The clone of an error loses `isUnfinished`; `savePage` finds the original again by its
  // message.
  const throughHost = (error: unknown) => Promise.reject(structuredClone(error))
  const flushSave = () => Promise.all(handlers.map(save => save())).catch(throughHost)
  const registerSaveHandler = (handler: () => unknown) => handlers.push(handler)
  vi.stubGlobal('window', { quorDesktop: { registerSaveHandler, flushSave } })
  onPageSave(() => Promise.reject(failure('还在上传', 409, { isUnfinished: true })))
  await expect(savePage()).rejects.toMatchObject({ isUnfinished: true })
})
