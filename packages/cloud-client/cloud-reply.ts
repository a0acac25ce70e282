import { failure } from '#contracts/errors'
import { recordOf } from '#contracts/json'

/** Reads a JSON reply of the cloud; a refusal becomes an error with the cloud's own words and status. */
export async function readCloudReply(response: Response, check: () => void): Promise<unknown> {
  const text = await response.text()
  check()
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    throw failure('返回内容无法识别，请稍后查看操作结果。', response.ok ? 502 : response.status)
  }
  if (response.ok) return value
  const reply = recordOf(value)
  const message = [reply.error, reply.message].find(isWords) ?? '请求失败，请稍后重试'
  throw failure(message, response.status, {
    ...(reply.errorExplanation ? { errorExplanation: reply.errorExplanation } : {}),
    ...('activeRequestId' in reply ? { activeRequestId: reply.activeRequestId } : {}),
    ...(reply.submissionNotStarted === true ? { submissionNotStarted: true } : {}),
  })
}

const isWords = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''
