import { expect, test } from 'vitest'
import { TEXT_MODEL_FAILURES, textModelFailureCopy } from './text-model-errors.ts'
import { usableServiceModels } from './service-text-models.ts'
import {
  customTextModel,
  ownTextModelById,
  resolveOwnTextModel,
  resolveTextModel,
} from './text-model-registry.ts'
import { resolveTextThinking, textThinkingLevels } from './text-thinking.ts'

test('a model’s own limits count first, then the configured ones, then the defaults', () => {
  const limits = { KVT_TEXT_MAX_OUTPUT_TOKENS: '5000', KVT_TEXT_CONTEXT_WINDOW: '' }
  expect(ownTextModelById('gpt-6.1-sol', limits)).toMatchObject({
    contextWindow: 1_050_000,
    maxOutputTokens: 128_000,
  })
  expect(ownTextModelById('grok-4.7')).toMatchObject({
    maxOutputTokens: 32_768,
    sources: { maxOutputTokens: '兜底 32768' },
  })
  const configured = ownTextModelById('grok-4.7', limits)!
  expect(configured).toMatchObject({
    maxOutputTokens: 5000,
    sources: { maxOutputTokens: 'KVT_TEXT_MAX_OUTPUT_TOKENS' },
  })
  expect(resolveTextModel(configured, { maxOutputTokens: 7 })).toEqual(configured)
  expect(() => ownTextModelById('gpt-6.1-sol', { KVT_TEXT_MAX_OUTPUT_TOKENS: '0' })).toThrow(
    'maxOutputTokens 必须是正整数',
  )
})

test('a provider’s model takes texts only, and its service’s quirks over the usual ones', () => {
  const provider = { id: 'mine', protocol: 'openai-completions', compat: { supportsStore: true } } as const
  expect(customTextModel(provider, { id: 'm', label: '', maxTokensField: 'max_tokens' })).toMatchObject({
    label: 'm',
    input: ['text'],
    contextWindow: 1_000_000,
    compat: { maxTokensField: 'max_tokens', supportsStore: true, supportsDeveloperRole: false },
  })
  expect(() => customTextModel(provider, { id: 'm', label: 'm', available: false })).toThrow('当前模型不可用')
})

test('the service offers what this app can speak to, new models too, and describes it', () => {
  const offered = usableServiceModels({
    defaultTextModel: 'talks',
    textModels: [
      { id: 'gpt-6.1-sol', contextWindow: 5000, reasoningEfforts: ['low'] },
      { id: 'paused', paused: true },
      { id: 'talks', protocol: 'realtime-voice' },
      { id: 'claims', protocol: 'anthropic-messages' },
      { id: 'new', reasoning: true, reasoningEffort: 'ultra', reasoningEfforts: ['high', 'ultra', 'low'] },
    ],
  })
  const [known, added] = offered.map(model => resolveOwnTextModel(model))
  expect(offered).toHaveLength(2)
  expect(known).toMatchObject({ protocol: 'openai-responses', contextWindow: 5000, maxOutputTokens: 128_000 })
  expect(added).toMatchObject({ id: 'new', protocol: 'openai-completions', input: ['text'] })
  expect([textThinkingLevels(known!), textThinkingLevels(added!)]).toEqual([['low'], ['high', 'low']])
  expect(usableServiceModels({ textModels: [{ id: 'new' }], textEnabled: false })).toEqual([])
})

test('thinking levels are those that differ for the vendor', () => {
  const thinkingLevelMap = { low: 'a', medium: 'a', high: 'b', max: null }
  expect(textThinkingLevels({ reasoning: true, thinkingLevelMap })).toEqual(['low', 'high'])
  const always = ownTextModelById('deepseek-flash')!
  expect([undefined, 'off', 'max'].map(level => resolveTextThinking(always, level))).toEqual([
    'low',
    'low',
    'max',
  ])
  expect(() => resolveTextThinking(always, 'medium')).toThrow('当前模型不支持这个思考深度')
  expect(resolveTextThinking({ reasoning: true, thinkingLevelMap }, 'off')).toBeUndefined()
})

test.each<[keyof typeof TEXT_MODEL_FAILURES, unknown]>([
  ['unavailable', { message: 'x', error: { code: 'model_not_found' } }],
  ['thinking', "Unsupported value: 'max' for reasoning_effort"],
  ['quota', 'Your quota exceeded the plan'],
  ['quota', { message: 'API error (429)', code: 'insufficient_quota' }],
  ['account', 'mine API error (401): no'],
  ['endpoint', 'HTTP 404'],
  ['tooLong', 'mine API error (400): context_length_exceeded'],
  ['tooLong', "This model's maximum context length is 4096 tokens. However, you requested 9000 tokens"],
  ['tooLong', 'the request exceeds the available context size, try increasing it'],
  ['tooLong', { message: 'prompt is too long: 213462 tokens > 200000 maximum', status: 400 }],
  ['other', { status: 429, message: 'Request too large: tokens per minute exceeded' }],
  ['other', { status: 429, message: 'slow down' }],
  ['other', undefined],
  ['quota', TEXT_MODEL_FAILURES.quota],
])('%s: %o', (failure, error) => {
  expect(textModelFailureCopy(error)).toBe(TEXT_MODEL_FAILURES[failure])
})
