/*
 * Checks with a faked clock when jobs are started, and what retries, disposal and repeated keys
 * lead to. The helper schedule turns records into jobs, lets the clock run until no timer is left
 * and gives all starts as one string, so that a table row can compare a whole timetable. The last
 * two tests work on a loading scene and on the frame commit scheduler instead.
 */
import { box, catchWarnings } from '#renderer/scene-engine/basics/test-scenes'
import { createJsonScene, type SceneRuntime } from '#renderer/scene-engine/complete/index'
import { createFrameCommitScheduler } from '#renderer/scene-engine/complete/services/frame-commit-scheduler'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  buildPhasedDeployJobs,
  resolveDeploySchedulerConfig,
} from '#renderer/scene-engine/deploy/deploy-jobs'
import { createDeployScheduler } from './deploy-scheduler.ts'

// Each test gets a new faked clock that begins at 0, which the expected times rely on.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const boxes = (count: number) => Array.from({ length: count }, (_, index) => box(`b${index}`))

/** When each record was started, as "id@ms". */
async function schedule(settings: object, records: object[], work: () => unknown = () => {}) {
  const sceneConfig = { deployScheduler: { enabled: true, ...settings } }
  const starts: string[] = []
  const build = ({ halvixId }: { halvixId?: unknown }) => (
    starts.push(`${halvixId}@${performance.now()}`),
    work()
  )
  const jobs = buildPhasedDeployJobs(records, build, undefined, sceneConfig)
  // The run is not awaited yet: its waits end only when the faked clock is moved on, so awaiting
  // it first would hang.
  const run = createDeployScheduler().runDeployJobsScheduled(jobs, resolveDeploySchedulerConfig(sceneConfig))
  await vi.runAllTimersAsync()
  await run
  return starts.join(' ')
}

const model = (id: string) => box(id, { objType: 'externalModel' })
const slow = () => new Promise(resolve => setTimeout(resolve, 100))

// With 2.7 jobs a frame the third box waits, so the setting is rounded down to 2. A job of 100 ms
// uses up its frame, and the next comes 16 ms later, at 116. Two to a slot of 10 ms gives 10 *
// ceil(index / 2), which is 0, 10, 10, 20. With two in flight, c starts when a and b end at 100.
// In the last row the immediate job goes first, then the higher priority, and the model comes
// last.
test.each<[string, object, object[], (() => unknown) | undefined, string]>([
  ['so many in a frame', { maxJobsPerFrame: 2.7 }, boxes(3), undefined, 'b0@0 b1@0 b2@16'],
  ['so long in a frame', {}, boxes(2), slow, 'b0@0 b1@116'],
  ['time slots', { policy: 'timeslot', density: 2 }, boxes(4), undefined, 'b0@0 b1@10 b2@10 b3@20'],
  ['so many in flight', { maxInFlightAsync: 2 }, ['a', 'b', 'c'].map(model), slow, 'a@0 b@0 c@100'],
  [
    'phase, immediacy, priority',
    {},
    [
      model('m'),
      box('low'),
      box('high', { priority: '5' }),
      box('now', { deployScheduler: { mode: 'immediate' } }),
    ],
    undefined,
    'now@0 high@0 low@0 m@0',
  ],
])('%s', async (_name, settings, records, work, starts) =>
  expect(await schedule(settings, records, work)).toBe(starts),
)

test('only what loads is tried again, ever more slowly', async () => {
  const warnings = catchWarnings()
  // The model fails at 0, waits 100 * 1, fails at 100, waits 100 * 2 and fails for good at 300.
  // The box gets no second try, so there is one warning for each.
  const starts = await schedule({ retry: { maxAttempts: 2, backoffMs: 100 } }, [box('b'), model('m')], () =>
    Promise.reject(new Error()),
  )
  expect([starts, warnings.length]).toEqual(['b@0 m@0 m@100 m@300', 2])
})

test.each(['frameBudget', 'timeslot'])(
  'disposed in the middle of a load by %s, nothing more appears',
  async policy => {
    let runtime!: SceneRuntime
    const onSceneReady = vi.fn()
    const loading = createJsonScene(
      { sceneConfig: { deployScheduler: { enabled: true, policy }, lights: [] }, objectList: boxes(60) },
      { onRuntimeReady: event => (runtime = event.runtime), onDeployProgress() {}, onSceneReady },
    )
    // After 20 ms some of the 60 boxes are there and others still wait, under either policy.
    await vi.advanceTimersByTimeAsync(20)
    expect(runtime.scene.children.length).toSatisfy((count: number) => count > 0 && count < 60)
    runtime.dispose()
    // The load must settle even though its remaining jobs are dropped, or the test would hang
    // here.
    await loading
    expect([runtime.scene.children, vi.getTimerCount(), onSceneReady.mock.calls]).toEqual([[], 0, []])
  },
)

test("a frame runs each key's latest job once, whatever the others do", () => {
  const scheduler = createFrameCommitScheduler()
  const ran: string[] = []
  scheduler.enqueue('a', () => ran.push('replaced'))
  scheduler.enqueue('bad', () => JSON.parse('{'))
  // This replaces the first job under 'a', and what it enqueues while the flush is running is left
  // for the next frame, hence the one timer that remains. The failing job is reported under its
  // key and not counted as executed.
  scheduler.enqueue('a', () => (ran.push('a'), scheduler.enqueue('a', () => ran.push('next frame'))))
  expect(scheduler.flush()).toMatchObject({ executed: 1, errors: [{ key: 'bad' }] })
  expect([[...ran], vi.getTimerCount()]).toEqual([['a'], 1])
  vi.runAllTimers()
  expect(ran).toEqual(['a', 'next frame'])
})
