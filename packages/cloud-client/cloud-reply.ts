import { failure } from '#contracts/errors'
import { isRecord, recordOf } from '#contracts/json'

const UNAVAILABLE = '服务暂时不可用，请稍后重试'

/**
 * A request ends in the cloud's reply, in its refusal, or without an answer. Only the cloud's own JSON refuses anything or
 * ends a session. A filter, a portal or a gateway whose service is down says nothing of what was asked, whatever
 * status it chooses: that becomes a 502.
 */
export async function answerOfCloud(response: Response): Promise<Response> {
  const { ok, status } = response
  // neither of these has words
  if (ok || status === 304 || status === 416) return response
  const text = await response.text()
  if (isRecord(parse(text))) return new Response(text, response)
  const blocked = status >= 400 && status < 500 && status !== 408 && status !== 429
  return Response.json({ error: UNAVAILABLE, blocked }, { status: 502 })
}

/** Reads a JSON reply of the cloud; a refusal becomes an error with the cloud's own words and status. */
export async function readCloudReply(response: Response, check: () => void): Promise<unknown> {
  const text = await response.text()
  check()
  const value = parse(text)
  if (value === undefined) {
    const isPage = text.trimStart().startsWith('<')
    throw failure(isPage ? UNAVAILABLE : '返回内容无法识别，请稍后查看操作结果。', 502)
  }
  if (response.ok) return value
  const reply = recordOf(value)
  const message = [reply.error, reply.message].find(isWords) ?? '请求失败，请稍后重试'
  throw failure(message, response.status, {
    ...(reply.errorExplanation ? { errorExplanation: reply.errorExplanation } : {}),
    ...('activeRequestId' in reply ? { activeRequestId: reply.activeRequestId } : {}),
    ...(reply.submissionNotStarted === true ? { submissionNotStarted: true } : {}),
    ...(reply.blocked === true ? { blocked: true } : {}),
    // a model's own answer, which the service has passed on
    ...(isRecord(reply.error) ? { payload: reply } : {}),
  })
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

const isWords = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''
