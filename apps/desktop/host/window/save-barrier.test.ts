import { expect, test } from 'vitest'
import { fakeWindow } from './fake-window.ts'
import { createSaveBarrier, type SaveBarrier } from './save-barrier.ts'

function barrierOfReadyPage() {
  const fake = fakeWindow()
  const barrier = createSaveBarrier(fake.page)
  barrier.ready()
  return { ...fake, barrier }
}

type Fake = ReturnType<typeof barrierOfReadyPage>

const unresponsive = { code: 'WORKSPACE_UNRESPONSIVE' }
const wentAway = { message: '工作区未能完成保存，已取消退出。请恢复页面后重试。' }

test.each<[what: string, happens: (fake: Fake) => void, outcome: object | null]>([
  ['the page has saved', ({ barrier, lastId }) => barrier.complete(lastId(), true, undefined), null],
  [
    'the page names its failure',
    ({ barrier, lastId }) => barrier.complete(lastId(), false, 'Disk full'),
    { message: 'Disk full' },
  ],
  [
    'the page fails without a word',
    ({ barrier, lastId }) => barrier.complete(lastId(), false, ''),
    { message: '工作区尚未保存，请重试。' },
  ],
  ['the page navigates', ({ raise }) => raise('committed'), wentAway],
  ['its process ends', ({ raise }) => raise('gone', 'crashed'), wentAway],
  ['the page stops responding', ({ raise }) => raise('unresponsive'), unresponsive],
  ['nobody waits any more', ({ barrier }) => barrier.dispose(), wentAway],
])('an open save request settles when %s', async (_, happens, outcome) => {
  const fake = barrierOfReadyPage()
  const saved = fake.barrier.flush()
  happens(fake)
  if (outcome) await expect(saved).rejects.toMatchObject(outcome)
  else await expect(saved).resolves.toBeUndefined()
})

test.each<[what: string, prepare: (fake: Fake) => void, outcome: object | null]>([
  ['has navigated and is not ready again', ({ raise }) => raise('committed'), null],
  ['has crashed', ({ page }) => void (page.crashed = true), null],
  ['does not respond', ({ raise }) => raise('unresponsive'), unresponsive],
  ['can no longer be reached', ({ deafen }) => deafen(), wentAway],
])('a save is settled at once when the page %s', async (_, prepare, outcome) => {
  const fake = barrierOfReadyPage()
  prepare(fake)
  const saved = fake.barrier.flush()
  if (outcome) await expect(saved).rejects.toMatchObject(outcome)
  else await expect(saved).resolves.toBeUndefined()
  expect(fake.log).toEqual([])
})

test('a second save joins the first, and only the answer to it counts', async () => {
  const { barrier, log, lastId } = barrierOfReadyPage()
  const answers: Array<Parameters<SaveBarrier['complete']>> = [
    ['another id', true, undefined],
    [lastId(), 'true', undefined],
  ]
  const saves = Promise.all([barrier.flush(), barrier.flush()])
  for (const answer of answers) expect(barrier.complete(...answer)).toBe(false)
  expect(barrier.complete(lastId(), true, undefined)).toBe(true)
  await saves
  expect(log).toEqual(['desktop:save-before-close'])
})
