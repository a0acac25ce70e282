import { messageOf } from '#contracts/errors'

const INTERNAL =
  /上游|responses 请求失败|fetch failed|net::ERR_|ECONN|ETIMEDOUT|ENOTFOUND|socket hang up|api key|authorization/i

/** A failure in its own words where a user can do something with those, else `fallback`. */
export function modelErrorText(error: unknown, fallback = '模型服务暂时不可用，请稍后重试') {
  const { status = 0, upstreamStatus } = (error ?? {}) as { status?: number; upstreamStatus?: number }
  const message = messageOf(error).trim()
  if (upstreamStatus || status >= 500 || INTERNAL.test(message)) return fallback
  return message.slice(0, 500) || '生成失败，请重试'
}
