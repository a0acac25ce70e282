import { OFFICIAL_PROVIDER_ID } from './text-models.ts'

/** What a user is told when a text model fails: what the vendor says is for nobody's eyes. */
export const TEXT_MODEL_FAILURES = {
  unavailable: '当前模型不可用，请刷新模型列表并重新选择。',
  thinking: '当前模型不接受这个思考档位，请选择模型提供的档位。',
  quota: '当前模型账号额度已用完，请等待恢复或选择其他账号。',
  tooLong: '内容超出了当前模型能读取的长度，请缩短内容、开始新对话，或更换能读取更多内容的模型。',
  account: '模型账号验证未通过，请检查设置或重新登录。',
  endpoint: '当前模型配置无法连接，请检查文本模型设置。',
  other: '模型请求未完成，已收到的内容保留，可以继续。',
  /** The service may have answered, and been paid for it. */
  unheard: '没有收到模型的回答，这次可能已经扣费。请检查网络后重试。',
  /** The request ended before its first word: nothing has arrived that could be kept. */
  silent: '模型服务暂时不可用，请稍后重试',
} as const

/** "You can go on" would be wrong advice. */
export const UNPAID = '积分不足，请先充值后使用'

/** The cloud has turned a model's request away for want of credits. */
export const isUnpaid = (providerId: unknown, message = '') =>
  providerId === OFFICIAL_PROVIDER_ID && message.includes('API error (402)')

type Failed = { text: string; code: string; status: number }

const words = (...codes: string[]) => new RegExp(`(?<!\\w)(?:${codes.join('|')})(?!\\w)`, 'i')

const MODEL_CODES = words('model_not_found', 'model_not_available', 'unsupported_model')
const MODEL_TEXTS = [
  '所选模型不在该供应商的模型列表里，请重新选择',
  '当前模型不可用，请检查模型设置后重新发送。',
]
const THINKING_TEXT = '当前模型不支持这个思考深度，请选择模型提供的档位'
const THINKING = [
  /(?:unsupported value|unsupported parameter|invalid value|not supported)[^]{0,500}(?:reasoning_effort|reasoning\.effort|thinking)/i,
  /(?:reasoning_effort|reasoning\.effort|thinking)[^]{0,200}(?:not supported|unsupported)/i,
  /(?:reasoning_effort|reasoning\.effort|thinking)[^]{0,200}disabled.*not allowed/i,
]
const QUOTA_CODES = words(
  'insufficient_quota',
  'usage_limit_reached',
  'quota_exceeded',
  'credit_balance_too_low',
)
const QUOTA = /(?:usage limit|quota) (?:has been )?(?:reached|exceeded|exhausted)/i
const LENGTH_CODES = words(
  'context_length_exceeded',
  'context_window_exceeded',
  'exceed_context_size_error',
  'request_too_large',
)
const LENGTH = [
  /\b(?:prompt|input|messages?|request)\b.{0,40}\btoo (?:long|large)\b/i,
  /\b(?:exceed(?:s|ed)?|greater than|longer than|reduce)\b.{0,60}\b(?:context|length|prompt|tokens?)\b/i,
  /\bcontext (?:window|size|length)\b.{0,20}\bexceed/i,
  /\bmaximum (?:context|prompt) length\b/i,
]
const ACCOUNT_CODES = words(
  'invalid_api_key',
  'invalid_token',
  'token_expired',
  'authentication_error',
  'unauthorized',
)
const ACCOUNT_TEXTS = ['OAuth token 已失效，请重新登录', 'OAuth 账号不存在，请重新登录']
const ENDPOINT_CODES = words('route_not_found', 'endpoint_not_found')

const signs: [keyof typeof TEXT_MODEL_FAILURES, (failed: Failed) => boolean][] = [
  ['unavailable', ({ text, code }) => MODEL_CODES.test(`${code} ${text}`) || MODEL_TEXTS.includes(text)],
  ['thinking', ({ text }) => text === THINKING_TEXT || THINKING.some(form => form.test(text))],
  ['quota', ({ text, code }) => QUOTA_CODES.test(`${code} ${text}`) || QUOTA.test(text)],
  [
    'tooLong',
    // "too many tokens" for this minute is another matter
    ({ text, code, status }) =>
      status !== 429 && (LENGTH_CODES.test(`${code} ${text}`) || LENGTH.some(form => form.test(text))),
  ],
  [
    'account',
    ({ text, code, status }) =>
      status === 401 ||
      ACCOUNT_CODES.test(`${code} ${text}`) ||
      ACCOUNT_TEXTS.some(own => text.includes(own)),
  ],
  ['endpoint', ({ text, code, status }) => status === 404 || ENDPOINT_CODES.test(`${code} ${text}`)],
]

/** Words a failure of a text model, given as an error, a vendor's error object or a text. */
export function textModelFailureCopy(error: unknown): string {
  const details = (typeof error === 'object' && error) || {}
  const { message = '', code, upstreamStatus, status, error: inner } = details as Record<string, unknown>
  const text = String(typeof error === 'string' ? error : message)
  // model clients put the status and more around the words of our own fetch
  const worded = Object.values(TEXT_MODEL_FAILURES).find(copy => text.includes(copy))
  if (worded) return worded
  const failed = {
    text,
    code: String(code ?? (inner as { code?: unknown } | undefined)?.code ?? ''),
    status: Number(
      upstreamStatus ||
        status ||
        /(?:^|API error|HTTP|"code":)\s*\(?\s*([45]\d\d)(?!\d)/i.exec(text)?.[1] ||
        0,
    ),
  }
  const sign = signs.find(([, applies]) => applies(failed))
  return TEXT_MODEL_FAILURES[sign?.[0] ?? 'other']
}
