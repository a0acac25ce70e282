/*
 * Runs the generated page script against stubbed globals and a fake transport that records the
 * published members and the listeners. An ordinary save is held open while the close message
 * arrives, to show that the host hears of success only after a second save.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { QuorDesktop } from '#contracts/desktop/bridge'
import { pageBridge } from './page-bridge.ts'

afterEach(() => vi.unstubAllGlobals())

test('before the window closes, the page saves anew, also while it saves to show something else', async () => {
  vi.stubGlobal('HTMLElement', class {})
  // While this reads "loading", the script just registers for DOMContentLoaded, which the stub
  // ignores, so its start-up reports can't reach `request` and upset the checks below.
  vi.stubGlobal('document', { readyState: 'loading' })
  vi.stubGlobal('addEventListener', () => {})
  const published: Partial<QuorDesktop> = {}
  const pushes = new Map<string, (...args: unknown[]) => void>()
  const request = vi.fn(async () => {})
  pageBridge({ platform: 'linux', systemTitleBar: false })({
    request,
    publish: (_name: string, members: object) => void Object.assign(published, members),
    on: (channel: string, listener: (...args: unknown[]) => void) => void pushes.set(channel, listener),
  })
  const saves: PromiseWithResolvers<void>[] = []
  published.registerSaveHandler!(() => {
    saves.push(Promise.withResolvers())
    return saves.at(-1)!.promise
  })

  const toAnotherPage = published.flushSave!()
  pushes.get('desktop:save-before-close')!('quit')
  saves[0]!.resolve()
  await toAnotherPage
  await expect.poll(() => saves.length).toBe(2)
  expect(request).not.toHaveBeenCalled()
  saves[1]!.resolve()
  await expect.poll(() => request.mock.calls).toEqual([[expect.any(String), 'quit', true]])
})
