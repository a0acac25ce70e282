/*
 * Checks how the form helpers derive an id, name the first problem, build the provider to save and
 * take in a fetched model list. The cases start from a custom preset filled in far enough to pass
 * the check, so each one names just the fields that matter to it.
 */
import { expect, test } from 'vitest'
import { CUSTOM_PRESET } from '#renderer/settings/models/presets/builtin-presets'
import {
  formOfPreset,
  formProblem,
  idOfName,
  mergeFetchedModels,
  providerOfForm,
  type ProviderForm,
} from './provider-form.ts'

const form = (changes: Partial<ProviderForm>): ProviderForm => ({
  ...formOfPreset(CUSTOM_PRESET, 'Mine', []),
  apiUrl: 'https://api.test',
  apiKey: 'key',
  models: [{ id: 'm', label: '' }],
  ...changes,
})

// In the second case the Chinese characters and the space become one dash, which is cut from the
// front; "deepseek" and "deepseek-2" are taken, which leaves 3. The third name has no usable
// character and falls back to "provider".
test.each([
  ['My Gateway!', 'my-gateway'],
  ['我的 DeepSeek', 'deepseek-3'],
  ['我的', 'provider'],
])('“%s” has the id %s', (name, id) => expect(idOfName(name, ['deepseek', 'deepseek-2'])).toBe(id))

// The first case fails on both name and id and is told of the name, since the checks run in order.
test.each<[Partial<ProviderForm>, string | undefined]>([
  [{ label: ' ', id: '' }, '请填写名称'],
  [{ id: 'quorvex' }, '配置 ID 只能用字母、数字、点、下划线和短横线'],
  [{ id: 'taken' }, '这个配置 ID 已被占用，换一个'],
  [{ apiKey: ' ' }, '请填写 API Key'],
  [{ apiKey: '', oauthProvider: 'xai' }, '请先登录账号'],
  [{ apiKey: '', category: 'local' }, undefined],
  [{ models: [] }, '至少添加一个模型'],
])('%j is told %s', (changes, warning) =>
  expect(formProblem(form(changes), { editing: false, hasKey: false, existingIds: ['taken'] })).toBe(warning),
)

test('only a new local service gets a stand-in for its key', () => {
  const local = form({ apiKey: '', category: 'local' })
  expect([providerOfForm(local, false).apiKey, providerOfForm(local, true).apiKey]).toEqual([
    'local',
    undefined,
  ])
})

test('a read list updates the entries, and only that of an account marks the missing', () => {
  const models = [
    { id: 'm', label: 'Mine', reasoning: true },
    { id: 'gone', label: '' },
  ]
  const fetched = [
    { id: 'm', label: 'Theirs', contextWindow: 9 },
    { id: 'new', label: '' },
  ]
  // The list must match in length too, so the fetched "new" is not added.
  expect(mergeFetchedModels(form({ models }), fetched)).toMatchObject([
    { label: 'Mine', reasoning: true, contextWindow: 9 },
    { available: true },
  ])
  expect(mergeFetchedModels(form({ models, oauthProvider: 'xai' }), fetched)[1]!.available).toBe(false)
})
