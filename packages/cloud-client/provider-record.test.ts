import { expect, test } from 'vitest'
import { readProvider } from './provider-record.ts'

const valid = { id: 'mine', label: ' My models ', apiUrl: 'https://api.example.com/', apiKey: ' key ' }

test('a provider is stored in one form, without what isn’t known or could carry a credential', () => {
  const model = {
    id: ' m ',
    contextWindow: '1000',
    maxOutputTokens: '',
    reasoning: 'yes',
    input: ['text', 'text'],
    maxTokensField: 'max_tokens',
    unknown: 1,
  }
  const compat = { supportsStore: true, extra_headers: 'x', apiKey: 'x', 'x-token': 'x', sessionKey: 'x' }
  const websiteUrl = 'https://EXAMPLE.com/'
  expect(readProvider({ ...valid, websiteUrl, notes: null, compat, models: [model] })).toEqual({
    id: 'mine',
    label: 'My models',
    apiUrl: 'https://api.example.com',
    protocol: 'openai-completions',
    apiKey: 'key',
    category: 'custom',
    websiteUrl: 'https://example.com',
    compat: { supportsStore: true },
    models: [
      {
        id: 'm',
        label: 'm',
        contextWindow: 1000,
        input: ['text'],
        maxTokensField: 'max_tokens',
        compat: { maxTokensField: 'max_tokens' },
      },
    ],
  })
  expect(readProvider({ ...valid, id: 'Quorvex' }).id).toBe('Quorvex')
})

const model = (members: object) => ({ models: [{ id: 'm', ...members }] })
test.each([
  ['Provider ID 仅支持字母、数字、点、下划线和短横线', { id: ' -a' }],
  ['Provider ID 与官方供应商冲突，请换一个', { id: 'quorvex' }],
  ['请填写供应商显示名称', { label: ' ', apiUrl: '' }],
  ['API 地址无效，请填写 http(s) 基础地址', { apiUrl: 'api.example.com' }],
  ['API 地址无效，请填写不含查询参数的 http(s) 基础地址', { apiUrl: 'https://me:secret@example.com' }],
  ['API 地址无效', { apiUrl: 'http://169.254.169.254/latest' }],
  ['API 协议不受支持', { protocol: 'other' }],
  ['API Key 过长', { apiKey: 'k'.repeat(8193) }],
  ['供应商分类无效', { category: 'best' }],
  ['官网地址无效', { websiteUrl: 'example.com' }],
  ['OAuth 登录方式不受支持', { oauthProvider: 'other' }],
  ['接口兼容参数必须是对象', { compat: [] }],
  ['接口兼容参数过多', { compat: Object.fromEntries(Array.from({ length: 41 }, (_, n) => [`a${n}`, 1])) }],
  ['接口兼容参数名称无效', { compat: { '1a': 1 } }],
  ['接口兼容参数只支持文字、数字和开关', { compat: { list: [] } }],
  ['接口兼容参数内容过长', { compat: { long: 'x'.repeat(201) } }],
  ['模型数据无效', { models: ['m'] }],
  ['模型 ID 不能为空且不能超过 200 字符', model({ id: '' })],
  ['API 协议不受支持', model({ protocol: 'other' })],
  ['token 限制必须是正整数或留空', model({ contextWindow: 0 })],
  ['token 限制必须是正整数或留空', model({ maxOutputTokens: 'many' })],
  ['思考档位格式无效', model({ reasoningEfforts: ['deep'] })],
  ['思考档位格式无效', model({ thinkingLevelMap: { deep: 'x' } })],
  ['思考档位格式无效', model({ thinkingLevelMap: { high: 1 } })],
  ['图片输入能力格式无效', model({ input: [] })],
  ['输出字段无效', model({ maxTokensField: 'other' })],
  ['模型 ID 不能重复', { models: [{ id: 'm' }, { id: 'm ' }] }],
  ['单个供应商最多 300 个模型', { models: Array.from({ length: 301 }, (_, id) => ({ id: `${id}` })) }],
])('%s', (message, members) => {
  expect(() => readProvider({ ...valid, ...members })).toThrow(
    expect.objectContaining({ message, status: 422 }),
  )
})
