/*
 * Checks the assembled catalogue with its real rows, and the search over it. The first table
 * covers which addresses a preset may have, the next test what merging keeps and drops, and the
 * last runs presetFamilies on the same catalogue. A changed preset row can therefore break an
 * expectation here.
 */
import { expect, test } from 'vitest'
import { OAUTH_PROVIDER_IDS } from '#contracts/models/text-models'
import { isTrustedPresetUrl, PRESET_CATALOGUE, presetById } from './preset-catalogue.ts'
import { presetFamilies, type PresetFilter } from './preset-families.ts'

test.each([
  ['https://api.openai.com/v1', true],
  ['https://notopenai.com/v1', false],
  ['https://me@api.openai.com', false],
  ['https://api.openai.com/?a', false],
  ['http://api.openai.com', false],
  ['http://[::1]:9/v1', true],
  ['', false],
])('“%s” may be a preset’s address: %s', (address, trusted) =>
  expect(isTrustedPresetUrl(address)).toBe(trusted),
)

test('rows for one address are one entry, and rows without an address none but those of accounts', () => {
  expect(presetById('kimi')).toMatchObject({
    variant: 'Pay as you go · China',
    models: ['k2.7-code', 'k3', 'k2.7-code-highspeed', 'k2.6', 'k3.1-pro', 'k3.1-pro-highspeed'].map(id => ({
      id: `kimi-${id}`,
      thinkingLevelMap: {},
    })),
  })
  // The Google row comes later, so its family and label win, while the earlier Gemini Native row
  // still lends its colour and its model.
  expect(PRESET_CATALOGUE.filter(({ label }) => /^Gemini( Native)?$/.test(label))).toMatchObject([
    { family: 'Google', iconColor: '#4285F4', models: [{ id: 'gemini-3.8-flash' }] },
  ])
  expect(presetById('qwencloud')).toBeUndefined()
  // Comparing sorted lists catches a provider without an entry as well as one with two.
  expect(PRESET_CATALOGUE.flatMap(({ oauthProvider }) => oauthProvider ?? []).sort()).toEqual(
    OAUTH_PROVIDER_IDS.toSorted(),
  )
  expect(new Set(PRESET_CATALOGUE.map(({ id }) => id)).size).toBe(PRESET_CATALOGUE.length)
})

// “ TRANSLATED ” matches only after trimming and lower-casing, and only in the translated text.
test.each<[Partial<PresetFilter>, string[]]>([
  [{ access: 'local' }, ['llama.cpp', 'LM Studio', '本地模型']],
  [{ access: 'api', protocol: 'openai-codex-responses' }, []],
  [{ query: ' TRANSLATED ' }, ['通义千问']],
  [{ query: 'gpt-oss-120b' }, ['Groq']],
  [{ query: '自定义' }, []],
])('%j finds %j', (filter, families) => {
  const found = presetFamilies({ query: '', access: 'all', protocol: '', ...filter }, key =>
    key === '千问 AI 平台' ? 'translated' : key,
  )
  expect(found.map(({ family }) => family).sort()).toEqual(families.toSorted())
})
