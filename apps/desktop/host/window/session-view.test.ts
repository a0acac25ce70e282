import { expect, test } from 'vitest'
import { fakeWindow } from './fake-window.ts'
import { createSessionView, type SessionView } from './session-view.ts'

type Fake = ReturnType<typeof fakeWindow>

test.each<[what: string, happens: (fake: Fake, view: SessionView) => unknown]>([
  ['confirms', ({ lastId }, view) => view.complete(lastId())],
  ['navigates', ({ raise }) => raise('committed')],
  ['crashes', ({ raise }) => raise('gone', 'crashed')],
  ['is closed', ({ raise }) => raise('destroyed')],
])('the wait for the new account ends when the page %s', async (_, happens) => {
  const fake = fakeWindow()
  const view = createSessionView(fake.page)
  let shown = false
  const wait = view.wait().then(() => {
    shown = true
  })
  expect(view.complete('another id')).toBe(false)
  await new Promise(setImmediate)
  expect(shown).toBe(false)
  happens(fake, view)
  await wait
  view.dispose()
  expect(fake.listeners()).toBe(0)
})

test('a page that can not be reached is not waited for', async () => {
  const fake = fakeWindow()
  fake.deafen()
  await createSessionView(fake.page).wait()
})
