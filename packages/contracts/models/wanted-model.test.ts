import { expect, test } from 'vitest'
import { wantedModel } from './wanted-model.ts'

const models = ['quorvex fox', 'quorvex owl', 'other fox'].map(pair => {
  const [providerId, modelId] = pair.split(' ') as [string, string]
  return { providerId, modelId }
})

test.each([
  [{ modelId: 'fox' }, 0],
  [{ modelId: 'fox', providerId: 'other' }, 2],
  [{ modelId: '["other","fox"]' }, 2],
  [{ modelId: ' owl ' }, 1],
  [{ modelId: 'owl', providerId: 'other' }, undefined],
  [{ modelId: '["other","owl"]' }, undefined],
  [{ modelId: 'hen' }, undefined],
  [{ modelId: '{"a":1}' }, undefined],
  [{}, undefined],
])('%j means the model that the lists give, or is refused with what there is', (wish, index) => {
  if (index === undefined) expect(() => wantedModel(models, wish)).toThrow('可用模型：fox, owl')
  else expect(wantedModel(models, wish)).toBe(models[index])
})

test('where no model can do it, none is called unknown', () => {
  expect(() => wantedModel([], { modelId: 'fox' })).toThrow('暂无可用模型')
})
