import { expect, test } from 'vitest'
import { compactModelConfig } from './models/compact-model-config.ts'
import { reorderReferences } from './references/reorder-references.ts'

const keys = [...'abc']

test('references are put in order as a whole, or moved', () => {
  expect(reorderReferences(keys, [...'cab'], 'replace').join('')).toBe('cab')
  expect(reorderReferences(keys, ['c'], 'move', 'b').join('')).toBe('acb')
  expect(reorderReferences(keys, ['a'], 'move').join('')).toBe('bca')
  expect(() => reorderReferences(keys, ['a'], 'move', 'a')).toThrow('before')
  for (const given of ['ab', 'abb', 'abd'])
    expect(() => reorderReferences(keys, [...given], 'replace')).toThrow('参考已变化')
})

test('a long list of models keeps only the present one in full, and any can be asked for', () => {
  const models = keys.map(modelId => ({ providerId: 'p', modelId, label: modelId, note: '字'.repeat(8000) }))
  expect(compactModelConfig({ models }, 'b').models.map(model => 'note' in model)).toEqual([
    false,
    true,
    false,
  ])
  expect(compactModelConfig({ models }, 'b', 'c')).toMatchObject({
    models: [models[2]],
    modelFilterMatched: 1,
  })
  expect(compactModelConfig({ models: models.slice(1) }, 'b')).toEqual({ models: models.slice(1) })
})
