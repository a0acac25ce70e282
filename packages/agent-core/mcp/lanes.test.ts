/*
 * Checks the turns of calls at two levels: `waitsFor` as a plain function over pairs of lanes,
 * then `createLanes` with calls really under way. The later tests hold some work open with
 * promises of their own, so that an order can be observed without depending on how long work
 * takes.
 */
import { expect, test } from 'vitest'
import { pause } from '#contracts/pause'
import { createLanes, type Lane, type LaneCall, waitsFor } from './lanes.ts'

const LANES: Lane[] = ['read', 'look', 'write', 'switch', 'work', 'film']
const call = (lane: Lane, agent = 'one', more: Partial<LaneCall> = {}) => ({ lane, agent, ...more })

// The twelve values follow `LANES` twice, and '' stands for no wait. In the row of `switch`, the
// second value says that it waits for its own agent's `look` to begin, and the eighth that another
// agent's `look` doesn't hold it.
test.each<[Lane, ...(string | undefined)[]]>([
  // after an earlier read, look, write, change of project, work and film of its own agent; then of another
  ['read', ...['', '', '', '', '', ''], ...['', '', '', '', '', '']],
  ['look', ...['', '', 'end', 'end', 'end', 'end'], ...['', '', '', '', '', '']],
  ['write', ...['', '', 'end', 'end', '', ''], ...['', '', 'end', 'end', '', '']],
  ['switch', ...['', 'begin', 'end', 'end', 'begin', 'end'], ...['', '', 'end', 'end', '', 'end']],
  ['work', ...['', '', 'end', 'end', 'end', 'end'], ...['', '', '', '', '', '']],
  ['film', ...['', '', 'end', 'end', 'end', 'end'], ...['', '', '', '', '', '']],
])('%s waits for what has to come before it', (lane, ...expected) => {
  const found = ['one', 'other'].flatMap(agent =>
    LANES.map(earlier => waitsFor(call(lane), call(earlier, agent))),
  )
  expect(found.map(step => step ?? '')).toEqual(expected)
  // Once a change of project has begun, even a read waits for its end, though the table lets reads
  // pass one that hasn't.
  expect(waitsFor(call(lane), call('switch', 'other', { hasBegun: true }))).toBe('end')
})

test('an agent that knows that its server runs can look at it', () => {
  expect(waitsFor(call('work'), call('work', 'one', { isToldOf: true }))).toBe(undefined)
  expect(waitsFor(call('work'), call('write', 'one', { isToldOf: true }))).toBe('end')
})

test('what is sent together is done in its order, beside what others do', async () => {
  const inLane = createLanes()
  const { signal } = new AbortController()
  const steps: string[] = []
  const run = (lane: Lane, name: string, agent = 'one', end: Promise<unknown> = pause(5)) =>
    inLane(call(lane, agent), signal, async () => {
      steps.push(name)
      await end
    })
  const stopped = Promise.withResolvers<void>()
  const server = run('work', 'server', 'other', stopped.promise)
  await Promise.all([
    run('write', 'copy'),
    run('work', 'film of the copy'),
    run('switch', 'project'),
    run('work', 'film there'),
    run('write', 'node there'),
  ])
  // The project changes while the other agent's server still runs, since work of others doesn't
  // hold a switch.
  expect(steps.slice(0, 4)).toEqual(['server', 'copy', 'film of the copy', 'project'])
  // Neither of these two waits for the other, so their order is left open.
  expect(steps.slice(4).toSorted()).toEqual(['film there', 'node there'])
  stopped.resolve()
  await server
})

test('whatever an agent sends behind a server that it has started, the others work on', async () => {
  const inLane = createLanes()
  const closed = new AbortController()
  const begin = (lane: Lane, agent: string, work: () => Promise<unknown>) =>
    inLane(call(lane, agent), closed.signal, work)
  const { promise: never } = Promise.withResolvers<void>()
  // The second `work` waits for the first, which never ends; the switch and the write behind it
  // thus never join the line of all, and the other agent's calls pass.
  const sent = (['work', 'work', 'switch', 'write'] as const).map(lane => begin(lane, 'one', () => never))
  expect(await begin('write', 'other', async () => 'done')).toBe('done')
  expect(await begin('switch', 'other', async () => 'done')).toBe('done')
  closed.abort()
  // Aborting ends the waits of the last three. The first is already in its work, which never
  // settles, so awaiting it would hang the test.
  await Promise.allSettled(sent.slice(1))
})
