/*
 * Runs the model lists against a test runtime that talks to a test cloud; both start once, the
 * cloud first, because the runtime needs its origin. A test steers the answers through passing,
 * which is reset before each one along with the project. The lists and settings live in modules
 * and outlast a test, so a test that saves a provider removes it again.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { canvasSettings } from '#renderer/app-settings'
import { installWorkspaceRequestHeaders } from '#renderer/requests'
import { setWorkspaceProject } from '#renderer/scope'
import { startTestRuntime } from '#runtime/start-test-runtime'
import { openPageOn } from '#tests/support/page-on-server'
import { type TestCloud, startTestCloud } from '#tools/local-cloud/testing'
import { loadMediaModels } from './model-lists.ts'
import { getModels } from './text-model-list.ts'
import {
  findTextModel,
  groupModelsByProvider,
  loadCloudTextModels,
  selectTextModel,
  selectedTextModel,
  textModelOptions,
} from './text-model-options.ts'
import { loadProviders, providerList, requestRemoveProvider, saveProvider } from './text-providers.ts'

let cloud: TestCloud
let runtime: Awaited<ReturnType<typeof startTestRuntime>>
/**
 * Sees a request before the runtime does: a Response that it returns, or a promise of one, is the
 * answer, and undefined lets the request through.
 */
let passing: (request: Request) => unknown = () => {}

beforeAll(async () => {
  vi.stubEnv('QUOR_ALLOW_INSECURE_CLOUD_ORIGIN', '1')
  cloud = await startTestCloud()
  runtime = await startTestRuntime({ origin: cloud.origin, requestFetch: fetch })
  // The arrow looks passing up at each request, so a test can swap it midway.
  openPageOn(runtime, request => passing(request))
  installWorkspaceRequestHeaders()
})
afterAll(async () => {
  vi.unstubAllGlobals()
  await runtime?.stop()
  await cloud?.stop()
})
beforeEach(() => {
  passing = () => {}
  setWorkspaceProject('default')
})

/**
 * The empty label gives way to the id, and the second model isn't available, so one option
 * remains.
 */
const mine = {
  id: 'mine',
  label: 'Mine',
  apiUrl: 'http://127.0.0.1:9/v1',
  apiKey: 'sk-1',
  models: [
    { id: 'm', label: '' },
    { id: 'gone', label: 'Gone', available: false },
  ],
}

test('the pickers offer the service’s models and the user’s own', async () => {
  await loadCloudTextModels()
  const own = textModelOptions.value.length
  expect(textModelOptions.value[0]).toMatchObject({ providerId: 'quorvex', modelId: 'gpt-6.1-sol' })

  const saved = await saveProvider(mine)
  expect(saved).toMatchObject({ id: 'mine', hasKey: true })
  expect(JSON.stringify(providerList())).not.toContain('sk-1')
  expect(textModelOptions.value.slice(own)).toMatchObject([{ value: '["mine","m"]', label: 'm' }])
  // Reversed, the user's models come first, so the service's can lead only through the sort.
  expect(groupModelsByProvider(textModelOptions.value.toReversed()).map(({ id }) => id)).toEqual([
    'quorvex',
    'mine',
  ])
  expect((await getModels()).at(-1)).toMatchObject({ providerLabel: 'Mine', modelId: 'm', input: ['text'] })

  selectTextModel('["mine","m"]')
  expect(findTextModel(textModelOptions.value, selectedTextModel.value)?.providerLabel).toBe('Mine')
  await requestRemoveProvider('mine')
  expect(findTextModel(textModelOptions.value, selectedTextModel.value)).toBeUndefined()
  expect(findTextModel(textModelOptions.value, '')).toBe(textModelOptions.value[0])
  expect(findTextModel(textModelOptions.value, '["quorvex"]')).toBeUndefined()
})

test('a list that was read before a change doesn’t hide the change', async () => {
  const held = Promise.withResolvers<Response>()
  let reads = 0
  // Holds back the first GET alone; the method is checked before the count, so that a write isn't
  // counted.
  passing = ({ method }) => (method === 'GET' && ++reads === 1 ? held.promise : undefined)
  const early = loadProviders(true)
  await saveProvider(mine)
  // The old, empty list arrives after the save, and the saved provider must survive it.
  held.resolve(Response.json({ ok: true, providers: [] }))
  expect(await early).toHaveLength(1)
  expect(providerList()).toHaveLength(1)
  await requestRemoveProvider('mine')
})

test('lists belong to the project in which they were read, and come by themselves once they can be', async () => {
  await loadProviders()
  setWorkspaceProject('film')
  expect(providerList()).toEqual([])
  // The project changes while the request is under way, so its answer would belong to a project
  // that is no longer open.
  passing = () => setWorkspaceProject('default')
  await expect(getModels()).rejects.toMatchObject({ scopeChanged: true })
  passing = () => Response.json({ error: 'x' }, { status: 500 })
  await loadCloudTextModels(true)
  expect(textModelOptions.value).toEqual([])

  passing = () => {} // the service is back, and nobody asks for the list
  // The pause before a new try begins at 3 seconds and doubles with each failure, hence the long
  // limit.
  await vi.waitFor(() => expect(textModelOptions.value).not.toEqual([]), 15_000)
})

test('media models are read once for everybody, and a changed list is announced', async () => {
  const list = (...models: string[]) => ({
    code: 200,
    data: models.map(modelId => ({ modelId, providerId: 'quorvex', note: 'at http://10.0.0.1:80' })),
  })
  let answer = list('wan3.0-video')
  let reads = 0
  passing = () => (reads++, Response.json(answer))
  const announced = vi.fn()
  window.addEventListener('quor-media-models', announced)
  const [first] = await Promise.all([loadMediaModels(), loadMediaModels()])
  expect(first).toMatchObject([{ label: 'wan-3.0', note: '', providerLabel: '模型' }])
  await loadMediaModels(true)
  // The pair above shared one read, and the forced one is the second. Nothing is announced: the
  // first had no earlier list to differ from, and the second was equal.
  expect([reads, announced.mock.calls.length]).toEqual([2, 0])
  answer = list('a', 'b')
  await loadMediaModels(true)
  expect(announced).toHaveBeenCalledTimes(1)
  // The watcher on this setting empties the caches at once, so the next load asks again although
  // the list is still fresh.
  canvasSettings.value.customProviders = [{ id: 'new' }]
  await loadMediaModels()
  expect(reads).toBe(4)
  passing = () => Response.json({ code: 401, message: '请先登录账号' }, { status: 401 })
  await expect(loadMediaModels(true)).rejects.toMatchObject({ status: 401, message: '请先登录账号' })
  // Requests are still refused here, so these two models can only be the list that was kept.
  expect(await loadMediaModels()).toHaveLength(2)
})
