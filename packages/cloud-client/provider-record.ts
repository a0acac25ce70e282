import { z } from 'zod'
import { failure } from '#contracts/errors'
import { trimmed } from '#contracts/json'
import {
  MOST_CONTEXT_TOKENS,
  MOST_OUTPUT_TOKENS,
  PROVIDER_ID_FORM,
  PROVIDER_LABEL_LENGTH,
  PROVIDER_NOTES_LENGTH,
} from '#contracts/models/provider-rules'
import {
  OAUTH_PROVIDER_IDS,
  OFFICIAL_PROVIDER_ID,
  PROVIDER_CATEGORIES,
  PROVIDER_PROTOCOLS,
  type ProviderModel,
  type PublicTextModel,
  type PublicTextProvider,
  TEXT_MODEL_INPUTS,
  type TextProvider,
  THINKING_LEVELS,
} from '#contracts/models/text-models'
import { isPlainWebAddress, normalizeBaseUrl } from './provider-address.ts'

export const MODEL_LIMIT = 300

const text = z.preprocess(trimmed, z.string())
/** Blank and missing mean the same. */
const given = <Value extends z.ZodType>(value: Value) =>
  z.preprocess(input => (input === null || input === '' ? undefined : input), value.optional())
const distinct = <Value>(values: Value[]) => [...new Set(values)]

/** Throws what the check throws, as an issue of the field. */
const checked = <Value>(check: (value: unknown) => Value) =>
  z.unknown().transform((value, context) => {
    try {
      return check(value)
    } catch (error) {
      context.addIssue((error as Error).message)
      return z.NEVER
    }
  })

/** Quirks reach the model client as they are, so nothing among them may carry a credential or a header. */
const CREDENTIAL_PARTS = /apikey|authorization|credential|password|secret|cookie|bearer|authtoken/
const CREDENTIAL_STARTS = new RegExp(
  `^(?:${[
    'auth|oauth|basicauth|digestauth|headers?',
    '(?:http|request|custom|extra|additional|default)headers?',
    'token|(?:access|refresh|id|session|security|client)token',
    'key|(?:private|signing|session|client)key',
  ].join('|')})`,
)
const CREDENTIAL_SEGMENT = /(?:^|[_.-])(?:auth|headers?|token|key)(?:$|[_.-])/i

function mayCarryCredential(name: string) {
  const letters = name.replace(/[_.-]/g, '').toLowerCase()
  return CREDENTIAL_PARTS.test(letters) || CREDENTIAL_STARTS.test(letters) || CREDENTIAL_SEGMENT.test(name)
}

const compat = z
  .record(z.string(), z.unknown(), '接口兼容参数必须是对象')
  .refine(
    value => Object.keys(value).length <= 40 && JSON.stringify(value).length <= 16 * 1024,
    '接口兼容参数过多',
  )
  .refine(
    value => Object.keys(value).every(name => /^[A-Za-z][A-Za-z0-9_.-]{0,63}$/.test(name)),
    '接口兼容参数名称无效',
  )
  .transform(value => Object.fromEntries(Object.entries(value).filter(([name]) => !mayCarryCredential(name))))
  .pipe(
    z.record(
      z.string(),
      z.union(
        [z.string().max(200, '接口兼容参数内容过长'), z.boolean(), z.number()],
        '接口兼容参数只支持文字、数字和开关',
      ),
    ),
  )

const TOKENS = 'token 限制必须是正整数或留空'
const tokens = (most: number) =>
  given(
    z.preprocess(
      value => (typeof value === 'string' ? Number(value) : value),
      z.int(TOKENS).min(1, TOKENS).max(most, TOKENS),
    ),
  )
const protocol = z.enum(PROVIDER_PROTOCOLS, 'API 协议不受支持')
const THINKING = '思考档位格式无效'
const level = z.enum(THINKING_LEVELS, THINKING)
const INPUT = '图片输入能力格式无效'
const flag = z.boolean().optional().catch(undefined)

const providerModel = z
  .object(
    {
      id: text.refine(id => id && id.length <= 200, '模型 ID 不能为空且不能超过 200 字符'),
      label: text.transform(label => label.slice(0, 200)),
      protocol: given(protocol),
      contextWindow: tokens(MOST_CONTEXT_TOKENS),
      maxOutputTokens: tokens(MOST_OUTPUT_TOKENS),
      available: flag,
      reasoning: flag,
      reasoningEfforts: given(z.array(level, THINKING).transform(distinct)),
      input: given(z.array(z.enum(TEXT_MODEL_INPUTS, INPUT), INPUT).min(1, INPUT).transform(distinct)),
      maxTokensField: given(z.enum(['max_tokens', 'max_completion_tokens'], '输出字段无效')),
      compat: given(compat),
      thinkingLevelMap: given(
        z.partialRecord(level, z.string(THINKING).max(80, THINKING).nullable(), THINKING),
      ),
    },
    '模型数据无效',
  )
  .transform(({ maxTokensField, ...model }) => ({
    ...model,
    label: model.label || model.id,
    ...(maxTokensField && { maxTokensField, compat: { ...model.compat, maxTokensField } }),
  }))

const models = z
  .array(providerModel, '模型数据无效')
  .default([])
  .refine(list => list.length <= MODEL_LIMIT, '单个供应商最多 300 个模型')
  .refine(list => new Set(list.map(({ id }) => id)).size === list.length, '模型 ID 不能重复')

const website = checked(value => {
  const url = URL.parse(String(value))
  if (!url || !isPlainWebAddress(url)) throw failure('官网地址无效')
  return url.href.replace(/\/$/, '')
})

const textProvider = z.object({
  id: text
    .refine(id => PROVIDER_ID_FORM.test(id), 'Provider ID 仅支持字母、数字、点、下划线和短横线')
    .refine(id => id !== OFFICIAL_PROVIDER_ID, 'Provider ID 与官方供应商冲突，请换一个'),
  label: text
    .transform(label => label.slice(0, PROVIDER_LABEL_LENGTH))
    .refine(Boolean, '请填写供应商显示名称'),
  apiUrl: checked(normalizeBaseUrl),
  protocol: given(protocol).transform(value => value ?? 'openai-completions'),
  apiKey: text.refine(key => key.length <= 8192, 'API Key 过长'),
  category: given(z.enum(PROVIDER_CATEGORIES, '供应商分类无效')).transform(value => value ?? 'custom'),
  websiteUrl: given(website),
  oauthProvider: given(z.enum(OAUTH_PROVIDER_IDS, 'OAuth 登录方式不受支持')),
  presetId: given(text.transform(id => id.slice(0, 80))),
  notes: given(text.transform(notes => notes.slice(0, PROVIDER_NOTES_LENGTH))),
  compat: given(compat),
  models,
})

/** What a request to a provider needs, whether or not the provider has been saved. */
const connection = textProvider.pick({
  apiUrl: true,
  protocol: true,
  apiKey: true,
  oauthProvider: true,
  compat: true,
  models: true,
})

export type ProviderConnection = z.infer<typeof connection>

/** A provider as the page or the file gives it, in its one true form. */
export const readProvider = (record: unknown): TextProvider => parse(textProvider, record)
export const readConnection = (record: unknown): ProviderConnection => parse(connection, record)
export const readProviderModel = (record: unknown): ProviderModel => parse(providerModel, record)

/** The first thing that is wrong is what the user is told. */
function parse<Value>(schema: z.ZodType<Value>, record: unknown): Value {
  const { data, error } = schema.safeParse(record)
  if (error) throw failure(error.issues[0]!.message)
  return JSON.parse(JSON.stringify(data)) // without the members that hold nothing
}

export function publicProvider({ apiKey, ...provider }: TextProvider): PublicTextProvider {
  return { ...provider, models: provider.models.map(publicModel), hasKey: Boolean(apiKey) }
}

/** What a catalogue adds to a model for its requests. */
const REQUEST_MEMBERS = [
  'inputLimits',
  'promptCache',
  'samplingParams',
  'samplingParamsByThinkingLevel',
  'headers',
]

/** A model with no more than can be saved again: its quirks are texts, numbers and switches. */
export function publicModel({ compat: quirks, ...model }: ProviderModel): ProviderModel {
  const kept = Object.entries(model).filter(([name]) => !REQUEST_MEMBERS.includes(name))
  const plain = Object.entries(quirks ?? {}).filter(([, value]) => typeof value !== 'object')
  return {
    ...(Object.fromEntries(kept) as ProviderModel),
    ...(quirks && { compat: Object.fromEntries(plain) }),
  }
}

export function publicModels(provider: PublicTextProvider): PublicTextModel[] {
  return provider.models.map(({ id, available, reasoning, reasoningEfforts: _, ...model }) => ({
    ...model,
    providerId: provider.id,
    providerLabel: provider.label,
    modelId: id,
    protocol: model.protocol ?? provider.protocol,
    configured: provider.hasKey && available !== false,
    ...(reasoning && { reasoning }),
  }))
}
