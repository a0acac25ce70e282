import { expect, test } from 'vitest'
import type { JsonRecord } from '#contracts/json'
import { clearCanvasMediaTask } from '#creative-core/canvas-media'
import { dropJob, forgetOthersJob, noteJob, noteOthersJob, openJobOf } from './open-job.ts'

/** As the canvas's file keeps it. */
const stored = (data: JsonRecord) => JSON.parse(JSON.stringify(data)) as JsonRecord

/** Whoever comes next sees the jobs of everybody before. */
function orderInTurn(data: JsonRecord, ids: string[]) {
  const states = [stored(data)]
  for (const id of ids) {
    if (data.taskRequestId) noteOthersJob(String(data.taskRequestId))
    forgetOthersJob(id)
    noteJob(data, { taskRequestId: id, taskOutputPath: `${id}.png`, taskExtraNodeIds: undefined })
    states.push(stored(data))
  }
  return states
}

test('an order that comes to nothing gives back what its place was taken from, however many came in between', () => {
  const data: JsonRecord = { prompt: 'A cat' }
  const states = orderInTurn(data, ['ann', 'bob', 'cy'])
  for (const id of ['cy', 'bob', 'ann']) {
    expect(stored(data)).toEqual(states.pop())
    dropJob(data, 'another')
    dropJob(data, id)
    expect(openJobOf({ data })).toBeUndefined() // whoever is left isn't the one who is signed in
  }
  expect(stored(data)).toEqual(states.pop())
})

test('a result, or a second order of one’s own, leaves nothing to go back to', () => {
  const data: JsonRecord = {}
  orderInTurn(data, ['ann', 'bob'])
  clearCanvasMediaTask(data, 'bob')
  expect(data).toEqual({})

  noteJob(data, { taskRequestId: 'first' })
  noteJob(data, { taskRequestId: 'second' })
  dropJob(data, 'second')
  expect(data).toEqual({})
})
