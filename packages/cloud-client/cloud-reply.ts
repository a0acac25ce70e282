import { failure } from '#contracts/errors'
import { isRecord, recordOf } from '#contracts/json'

/**
 * Reads a JSON reply of the cloud; a refusal becomes an error with the cloud's own words and status. What isn't JSON
 * comes from something on the way, such as a proxy, and says nothing of what was asked: the error is `unreadable`.
 */
export async function readCloudReply(response: Response, check: () => void): Promise<unknown> {
  const text = await response.text()
  check()
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    const status = response.ok ? 502 : response.status
    throw failure('返回内容无法识别，请稍后查看操作结果。', status, { unreadable: true })
  }
  if (response.ok) return value
  const reply = recordOf(value)
  const message = [reply.error, reply.message].find(isWords) ?? '请求失败，请稍后重试'
  throw failure(message, response.status, {
    ...(reply.errorExplanation ? { errorExplanation: reply.errorExplanation } : {}),
    ...('activeRequestId' in reply ? { activeRequestId: reply.activeRequestId } : {}),
    ...(reply.submissionNotStarted === true ? { submissionNotStarted: true } : {}),
    // a model's own answer, which the service has passed on
    ...(isRecord(reply.error) ? { payload: reply } : {}),
  })
}

const isWords = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''
