import { expect, test } from 'vitest'
import { LONGEST_UNSAVED_MS, RETRY_MS, savedState, step, type SavingEvent } from './save-step.ts'

const PAUSE = 400
const edited: SavingEvent = { type: 'edited' }
const due: SavingEvent = { type: 'due' }
const written: SavingEvent = { type: 'written' }
const failed: SavingEvent = { type: 'failed', conflict: false }
const refused: SavingEvent = { type: 'failed', conflict: true }
const held: SavingEvent = { type: 'held' }
const released: SavingEvent = { type: 'released' }
const replaced: SavingEvent = { type: 'replaced' }

/** Each event with its time; what follows: a write, the time of the next one, or nothing. */
test.each<[string, [number, SavingEvent][], (number | 'write' | 'rest')[]]>([
  [
    'a pause in the typing is waited for',
    [
      [0, edited],
      [300, edited],
      [700, due],
      [800, written],
    ],
    [400, 700, 'write', 'rest'],
  ],
  [
    'but not for ever',
    [
      [0, edited],
      [390, edited],
      [1900, edited],
      [2000, due],
    ],
    [400, 790, LONGEST_UNSAVED_MS, 'write'],
  ],
  [
    'what is typed during a write follows it',
    [
      [0, edited],
      [400, due],
      [500, edited],
      [600, written],
      [900, due],
    ],
    [400, 'write', 'rest', 900, 'write'],
  ],
  [
    'at once, if the write took too long',
    [
      [0, edited],
      [400, due],
      [500, edited],
      [2000, written],
    ],
    [400, 'write', 'rest', 'write'],
  ],
  [
    'a failed write is repeated, and typing neither hastens nor delays that',
    [
      [0, edited],
      [400, due],
      [500, failed],
      [600, edited],
      [3500, due],
      [3600, written],
    ],
    [400, 'write', 500 + RETRY_MS, 500 + RETRY_MS, 'write', 'rest'],
  ],
  [
    'somebody who asks needn’t wait for that',
    [
      [0, edited],
      [400, due],
      [500, failed],
      [600, due],
    ],
    [400, 'write', 500 + RETRY_MS, 'write'],
  ],
  [
    'a conflict isn’t repeated before the next edit',
    [
      [0, edited],
      [400, due],
      [500, refused],
      [9000, edited],
    ],
    [400, 'write', 'rest', 9400],
  ],
  [
    'what has nowhere to go waits until it has',
    [
      [0, edited],
      [100, held],
      [200, edited],
      [300, due],
      [900, released],
    ],
    [400, 'rest', 'rest', 'rest', 1300],
  ],
  [
    'what has been replaced isn’t written, nor missed',
    [
      [0, edited],
      [400, due],
      [450, replaced],
      [500, failed],
      [600, due],
    ],
    [400, 'write', 'rest', 'rest', 'rest'],
  ],
])('%s', (_name, events, expected) => {
  let state = savedState
  const tasks = events.map(([now, event]) => {
    const next = step(state, event, now, PAUSE)
    state = next.state
    return next.task === 'wait' ? state.due : next.task
  })
  expect(tasks).toEqual(expected)
})
