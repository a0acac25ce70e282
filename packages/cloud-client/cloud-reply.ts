import { failure } from '#contracts/errors'
import { isRecord, parseJson, recordOf, withoutNulls } from '#contracts/json'
import { readLimitedResponseText } from '#runtime-core/http/response-body'

const UNAVAILABLE = '服务暂时不可用，请稍后重试'

/** In characters, and far more than the service has to say at once: an answer without an end would fill the memory. */
const LONGEST_ANSWER = 32 * 1024 * 1024

/** What an answer says, and whether the session may have ended: only a second such answer makes that certain. */
export type CloudAnswer = { response: Response; mayBeSignedOut: boolean }

/** What some refusals mean whatever comes with them, by status and request. */
const plainRefusals: [status: number, requests: RegExp, error?: string][] = [
  // a copy too many costs nothing
  [404, /^POST \/api\/imagine\/desktop\/references\//],
  // nothing on the way says that a job has gone
  [410, /^(GET|POST) \/api\/imagine\/(generation|video|desktop\/tasks)\//, '任务已过期'],
  [401, /^POST \/api\/imagine\/logout$/],
]

/**
 * A request ends in the cloud's reply, in its refusal, or without an answer. What refuses is the cloud's own JSON, and
 * the few statuses above. A filter, a portal or a gateway whose service is down says nothing of what was asked,
 * whatever status it chooses: that becomes a 502.
 */
export async function answerOfCloud(
  response: Response,
  request: string,
  { isSecond = false } = {},
): Promise<CloudAnswer> {
  const { ok, status } = response
  const isCertain = (answer: Response) => ({ response: answer, mayBeSignedOut: false })
  // neither of these has words
  if (ok || status === 304 || status === 416) return isCertain(response)
  const text = await readText(response)
  if (isRecord(parseJson(text))) return isCertain(new Response(text, response))
  const plain = plainRefusals.find(([code, requests]) => code === status && requests.test(request))
  if (plain || (status === 401 && isSecond))
    return isCertain(Response.json({ error: plain?.[2] }, { status }))
  const blocked = status >= 400 && status < 500 && status !== 408 && status !== 429
  return {
    response: Response.json({ error: UNAVAILABLE, blocked, answered: status }, { status: 502 }),
    mayBeSignedOut: status === 401,
  }
}

/** Reads a JSON reply of the cloud; a refusal becomes an error with the cloud's own words and status. */
export async function readCloudReply(response: Response, check: () => void): Promise<unknown> {
  const text = await readText(response)
  check()
  const value = parseJson(text)
  if (value === undefined) {
    const isPage = text.trimStart().startsWith('<')
    throw failure(isPage ? UNAVAILABLE : '返回内容无法识别，请稍后查看操作结果。', 502)
  }
  if (response.ok) return readAnswer(value)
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

const readText = (response: Response) =>
  readLimitedResponseText(response, {
    maxLength: LONGEST_ANSWER,
    tooLarge: () => failure(UNAVAILABLE, 502),
  })

/** Nobody has to ask whether a member is missing or null, but a price quote goes back to the service as it came. */
function readAnswer(value: unknown) {
  const answer = withoutNulls(value)
  return isRecord(value) && value.quote ? { ...recordOf(answer), quote: value.quote } : answer
}

const isWords = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''
