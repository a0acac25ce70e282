/*
 * Checks how `page.load` ends when `loadURL` rejects. An emitter plays the web contents: an
 * aborted load must wait for the next event, and other errors must come through at once.
 */
import { EventEmitter } from 'node:events'
import type * as Electron from 'electron'
import { expect, test } from 'vitest'
import { createPage } from './page.ts'

/** As Electron fails `loadURL` when the page begins another document. */
const aborted = Object.assign(new Error('ERR_ABORTED (-3)'), { errno: -3, code: 'ERR_ABORTED' })
/**
 * Not the aborted code, so `load` rethrows it and the later `did-finish-load` changes nothing.
 */
const failed = Object.assign(new Error('ERR_CONNECTION_REFUSED (-102)'), { errno: -102 })

test.each<[what: string, error: Error, then: [event: string, ...args: unknown[]], outcome: string]>([
  ['replaced by one that succeeds', aborted, ['did-finish-load'], 'loaded'],
  ['replaced by one that fails', aborted, ['did-fail-load', {}, -102, 'REFUSED', '', true], 'REFUSED'],
  ['replaced in a page that crashes', aborted, ['render-process-gone', {}, { reason: 'oom' }], 'oom'],
  ['replaced in a window that closes', aborted, ['destroyed'], 'closed'],
  ['refused', failed, ['did-finish-load'], 'ERR_CONNECTION_REFUSED'],
])('a load that is %s ends as it should', async (_, error, then, outcome) => {
  const contents = Object.assign(new EventEmitter(), {
    loadURL: () => Promise.reject(error),
    isDestroyed: () => false,
  })
  const page = createPage(contents as unknown as Electron.WebContents, () => {})
  const ends = page.load('http://127.0.0.1:4100/').then(
    () => 'loaded',
    (reason: Error) => reason.message,
  )
  // Lets the rejection reach `load` first; an event emitted before `nextLoad` listens would be
  // lost, and the test would hang.
  await new Promise(setImmediate)
  const [event, ...args] = then
  contents.emit(event, ...args)
  expect(await ends).toContain(outcome)
  // However the load ended, no listener may stay behind.
  expect(contents.eventNames()).toEqual([])
})
