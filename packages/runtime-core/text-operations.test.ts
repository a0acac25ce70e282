/*
 * Takes the operations of a TextOperations through disconnect, dispatch and stop, and reads the
 * outcome from abort signals, counters and promise states. The callback given to dispatch() stands
 * for the sending, so no model is needed. Each test makes its own TextOperations, since a stopped
 * one refuses to begin again.
 */
import { expect, test } from 'vitest'
import { TextOperations } from '#runtime-core/text-operations'

// A disconnect aborts the signal unless both flags are set, so a single false one is enough to end
// the operation.
test.each([
  { dispatched: false, keep: true, survives: false },
  { dispatched: true, keep: false, survives: false },
  { dispatched: true, keep: true, survives: true },
])('after a disconnect: $dispatched, $keep → $survives', async ({ dispatched, keep, survives }) => {
  const operation = new TextOperations().begin()
  operation.continueAfterDisconnect(keep)
  if (dispatched) await operation.dispatch(() => {})
  operation.disconnect()
  expect(operation.signal.aborted).toBe(!survives)
})

test('a request is sent once, however often and early it is dispatched', async () => {
  const operation = new TextOperations().begin()
  let sent = 0
  const dispatch = () => operation.dispatch(async () => void sent++)
  const [first, second] = await Promise.allSettled([dispatch(), dispatch()])
  expect([first.status, second.status, sent]).toEqual(['fulfilled', 'rejected', 1])
  await expect(dispatch()).rejects.toMatchObject({ status: 409 })
})

test('stopping ends every wait, refuses new operations and waits for the running ones', async () => {
  const operations = new TextOperations()
  const told: string[] = []
  const other = operations.begin(() => {
    throw new Error('first')
  })
  const operation = operations.begin(() => void told.push('second'))
  const wait = expect(operation.wait(new Promise(() => {}))).rejects.toThrow('文本服务正在关闭')

  const stopped = operations.stop()
  await wait
  expect(told).toEqual(['second'])
  expect(() => operations.begin()).toThrow('服务正在关闭，请稍后重试')
  operation.finish()
  // The promise of stop() needs the `done` of both operations; `other` still holds one open, so
  // the plain value wins the race.
  expect(await Promise.race([stopped, 'waiting'])).toBe('waiting')
  other.finish()
  await stopped
})
