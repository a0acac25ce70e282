import { expect, test } from 'vitest'
import { fakeWindow } from './fake-window.ts'
import { createSaveBarrier } from './save-barrier.ts'
import { createSessionView } from './session-view.ts'
import { createWindowActions, type WindowActionOptions } from './window-actions.ts'

/** A window whose page answers save requests by itself unless `answer` is taken from it. */
function desk(options: Partial<WindowActionOptions> = {}) {
  const fake = fakeWindow()
  const save = createSaveBarrier(fake.page)
  const view = createSessionView(fake.page)
  save.ready()
  const note = (text: string) => () => void fake.log.push(text)
  const noteError = (text: string) => (error: unknown) =>
    void fake.log.push(`${text}: ${(error as { code?: string }).code ?? (error as Error).message}`)
  const actions = createWindowActions({
    window: fake.window,
    save,
    stop: async () => note('stop')(),
    quit: note('quit'),
    onSaveError: noteError('not saved'),
    async endsUnsaved(error) {
      noteError('not saved')(error)
      return false
    },
    onReloadError: noteError('not reloaded'),
    onStopError: noteError('not stopped'),
    saveTimeoutMs: 50,
    stopTimeoutMs: 50,
    ...options,
  })
  return {
    ...fake,
    actions,
    view,
    saved: () => save.complete(fake.lastId(), true, undefined),
    notSaved: () => save.complete(fake.lastId(), false, 'Disk full'),
    change: (lapsed?: boolean) => actions.changeSession(note('apply'), view.wait, lapsed),
  }
}

const turn = () => new Promise(resolve => setTimeout(resolve, 5))
const asked = 'desktop:save-before-close'

test('quits after the save and the stop, once for two requests', async () => {
  const { actions, log, saved } = desk()
  const quits = [actions.quit(), actions.quit()]
  await turn()
  expect(actions.quitting).toBe(false)
  saved()
  await Promise.all(quits)
  await actions.quit()
  expect(log).toEqual(['disable', asked, 'stop', 'quit'])
  expect(actions.quitting).toBe(true)
})

test.each<[what: string, happens: (d: ReturnType<typeof desk>) => unknown, reason: string]>([
  ['fails', d => d.notSaved(), 'Disk full'],
  ['gets no answer', () => undefined, 'WORKSPACE_SAVE_TIMEOUT'],
  ['finds the page hung', d => d.raise('unresponsive'), 'WORKSPACE_UNRESPONSIVE'],
])('a save that %s keeps the window open and usable', async (_, happens, reason) => {
  const d = desk()
  const quit = d.actions.quit()
  await turn()
  happens(d)
  await quit
  expect(d.log).toEqual(['disable', asked, `not saved: ${reason}`, 'enable', 'focus'])
  expect(d.actions.quitting).toBe(false)
})

test('a page that can not save is given up when the user says so', async () => {
  const d = desk({ endsUnsaved: async () => true })
  await d.actions.quit()
  expect(d.log).toEqual(['disable', asked, 'destroy', 'stop', 'quit'])
  expect(d.actions.quitting).toBe(true)
})

test.each<[what: string, options: Partial<WindowActionOptions>, ending: string[]]>([
  [
    'a server that hangs',
    { stop: () => new Promise(() => {}) },
    ['not stopped: WORKSPACE_SHUTDOWN_TIMEOUT', 'quit'],
  ],
  ['a server that fails', { stop: () => Promise.reject(new Error('busy')) }, ['not stopped: busy', 'quit']],
])('%s does not keep the app from ending', async (_, options, ending) => {
  const d = desk(options)
  const quit = d.actions.quit()
  await turn()
  d.saved()
  await quit
  expect(d.log.slice(2)).toEqual(ending)
})

test('a continuation that throws still ends the app', async () => {
  const d = desk()
  d.raise('committed') // nothing to save
  await d.actions.quit(() => {
    throw new Error('no installer')
  })
  expect(d.log).toEqual(['disable', 'stop', 'quit'])
})

test.each<[what: string, end: (d: ReturnType<typeof desk>) => void, rest: string[]]>([
  ['loads', d => d.raise('loaded'), ['enable']],
  ['does not load', d => d.raise('loadFailed', 'ERR'), ['not reloaded: 工作区重新加载未完成', 'enable']],
])('a reload saves first and lets the user in again when the page %s', async (_, end, rest) => {
  const d = desk()
  const listeners = d.listeners()
  const reload = d.actions.reload()
  await turn()
  d.saved()
  await turn()
  end(d)
  await reload
  expect(d.log).toEqual(['disable', asked, 'reload', ...rest])
  expect(d.listeners()).toBe(listeners)
})

test('a reload whose save fails leaves the page as it is', async () => {
  const d = desk()
  const reload = d.actions.reload()
  await turn()
  d.notSaved()
  await reload
  expect(d.log).toEqual(['disable', asked, 'not saved: Disk full', 'enable'])
})

test('a change of account is applied between the save and the new view; the next one waits for it', async () => {
  const d = desk()
  const changes = [d.change(), d.change()]
  for (const _ of changes) {
    await turn()
    d.saved()
    await turn()
    d.view.complete(d.lastId())
  }
  await Promise.all(changes)
  const one = [asked, 'apply', 'desktop:session-restored']
  expect(d.log).toEqual(['disable', ...one, ...one, 'enable'])
})

test.each([
  ['that the user asked for says so', false, ['not saved: Disk full']],
  ['after the session has ended asks nobody', true, []],
])('a change of account %s when the page can not save', async (_, lapsed, told) => {
  const d = desk()
  const change = d.change(lapsed)
  change.catch(() => {}) // looked at below
  await turn()
  d.notSaved()
  await expect(change).rejects.toThrow('Disk full')
  expect(d.log).toEqual(['disable', asked, ...told, 'enable'])
})

test.each<[what: string, overtake: (d: ReturnType<typeof desk>) => Promise<void>, refusal: string]>([
  ['reload', d => d.actions.reload(), '工作区正在重新加载，这次账号切换未提交，请重试'],
  ['quit', d => d.actions.quit(), '工作区正在关闭，请重新打开后登录'],
])('a %s overtakes a change of account that still saves', async (_, overtake, refusal) => {
  const d = desk()
  const change = d.change()
  change.catch(() => {}) // looked at below
  await turn()
  const overtaking = overtake(d)
  d.saved()
  await turn()
  d.saved()
  await turn()
  d.raise('loaded')
  await overtaking
  await expect(change).rejects.toThrow(refusal)
  expect(d.log).not.toContain('apply')
})

test.each<[what: string, act: (d: ReturnType<typeof desk>) => Promise<void>, rest: string[]]>([
  ['reload', d => d.actions.reload(), ['reload', 'enable']],
  ['quit', d => d.actions.quit(), ['destroy', 'stop', 'quit']],
])('between two accounts a %s asks for no save', async (_, act, rest) => {
  const d = desk()
  const change = d.change()
  await turn()
  d.saved()
  await turn()
  d.log.length = 0
  const acting = act(d)
  await turn()
  d.raise('committed')
  d.raise('loaded')
  await Promise.all([change, acting])
  expect(d.log).toEqual(rest)
})
