/*
 * Reduces any thrown value and what is known about its request to one line of copy.
 * userFacingError brings old wordings up to date, then walks through RULES and takes the copy of
 * the first rule that applies. Rules on the state of the generation come early, so that advice to
 * try again cannot hide a request that may still succeed. Rules that detect internal details must
 * stay before the one that returns Chinese text as it is. The constants, SIGNS and hasEnded are
 * shared with error-explanation.ts, which builds its longer answer on the same reading.
 */
import { messageOf } from '#contracts/errors'
import { fillPlain } from '#contracts/i18n/message'
import { ownMessage } from '#contracts/i18n/own-messages'
import { isFruitless, isOpen } from '#contracts/generation/generation-rules'
import { mediaFailureCopy } from '#contracts/generation/media-error'
import { hasInternalErrorDetails, mentionsChannel } from './internal-details.ts'
import { normalizeUserErrorCopy } from './legacy-copy.ts'

/** What is known about the failed request beside the words of its error. */
export type ErrorContext = {
  status?: number
  /** The request may have been accepted: nothing may invite a second one. */
  submissionUncertain?: boolean
  /** The request certainly never left. */
  submissionNotStarted?: boolean
  generationStatus?: string
}

/**
 * One line that is safe to show, as a simplified-Chinese key. The app's own messages stay as they are; words from
 * outside are read for their cause and replaced.
 */
export function userFacingError(error: unknown, context: ErrorContext = {}): string {
  // Trimmed first, because the legacy table compares whole texts and several rules are anchored to
  // the first character.
  const text = normalizeUserErrorCopy(messageOf(error).trim())
  for (const [applies, copy] of RULES) {
    const found = typeof applies === 'function' ? applies(text, context) : applies.test(text)
    if (found) return typeof copy === 'function' ? copy(text, context) : copy
  }
  // Left for texts without a Chinese character that show no known sign and carry neither 403 nor
  // 404, such as 'boom' with an empty context.
  return FAILED
}

export const FAILED = '操作失败，请重试'
/**
 * Used wherever a second request could be charged again, so its wording must never suggest
 * repeating.
 */
export const CONFIRMING = '正在确认生成结果，请稍后查看状态，不要重复提交'
const SEE_RECORD = '生成未完成，请查看任务记录。'
export const NOT_SENT = '本次生成尚未发送，按提示检查平台页面、账号或参数后再试。'
export const FORBIDDEN = '当前账号或会话无权执行这次操作。'
export const UNAVAILABLE = '当前模型暂时不可用，请稍后再试或选择其他模型'

/**
 * RULES and CAUSES both test these, so a change here affects the summary and the explanation
 * alike. moderation matches as little as 审核 and would also take many texts meant for person or
 * prompt, which is why both lists try it after them.
 */
export const SIGNS = {
  person: /real person|真人|(?:参考图|图片).{0,24}(?:可能含人像|疑似人像)/i,
  prompt: /text content contains sensitive content|文本.*(?:敏感|审核未通过)/i,
  moderation: /moderation|content.?policy|safety|sensitive|敏感|审核|违禁/i,
  interrupted:
    /aborted|aborterror|timeout|timed out|fetch failed|network|net::ERR_|ECONN|ETIMEDOUT|ENOTFOUND|请求中断|请求超时/i,
  noPoints: /积分不足|余额不足/,
}

/**
 * Without a generation status neither this nor isPending is expected to hold: the tests want
 * 'boom' alone to be 'unknown' and own messages to stay.
 */
export const hasEnded = ({ generationStatus: status }: ErrorContext) => isFruitless({ status })
const isPending = ({ generationStatus: status }: ErrorContext) => isOpen({ status })
/**
 * One character from U+3400 to U+9FFF is enough, so a mixed text such as 'Moonlake 队列已满' counts as
 * Chinese.
 */
const hasChinese = (text: string) => /[\u3400-\u9fff]/.test(text)

type Test = RegExp | ((text: string, context: ErrorContext) => boolean)
type Copy = string | ((text: string, context: ErrorContext) => string)
const itself = (text: string) => text

/** The first that applies words the error. */
const RULES: [Test, Copy][] = [
  [/^原图暂存期已结束/, '原图暂存期已结束'],
  [/^(?:原图暂存回执缺失|原图回执缺失|原图未能保存，请保留原任务)/, '原图回执缺失，请保留原任务等待核对'],
  [/^生成已完成，(?:正在保存原图|原图保存暂未成功)/, '模型已经返回结果，系统正在取回和保存原图。'],
  [(_, { submissionUncertain }) => submissionUncertain === true, CONFIRMING],
  [(_, { generationStatus }) => generationStatus === 'cancelled', '已取消'],
  [/^生成未完成，预扣积分已退还。$/, SEE_RECORD],
  // while a generation may still succeed, even our own "try again" would cost the user a second one
  [
    (text, context) => context.status !== 401 && !isPending(context) && ownMessage(text) !== undefined,
    text => fillPlain(ownMessage(text)!),
  ],
  [text => mediaFailureCopy(text) !== undefined, text => mediaFailureCopy(text)!.message],
  [(_, { status }) => status === 401, signInCopy],
  [
    (_, { status }) => status === 429,
    text => (hasChinese(text) && !hasInternalErrorDetails(text) ? text : '请求过于频繁，请稍后再试'),
  ],
  [SIGNS.person, '参考图片被当前模型判定可能包含真人，未通过图片审核'],
  [SIGNS.prompt, '生成描述未通过当前模型的文本审核'],
  [SIGNS.moderation, '参考素材或描述未通过当前模型的使用限制，请调整素材或描述后再试'],
  [
    text =>
      /余额不足|积分不足|quota|insufficient|credits?.*(?:exhaust|insufficient)|额度已用尽/i.test(text) &&
      (mentionsChannel(text) || /上游|渠道|云端|雲端|cloud|H3|Grok|quota|credits|insufficient/i.test(text)),
    UNAVAILABLE,
  ],
  [SIGNS.noPoints, '积分不足，请先充值后生成'],
  [/api.?key|尚未配置|服务端.?key|凭据|credential|authorization.*failed/i, '模型调用暂不可用，请稍后再试'],
  [text => SIGNS.interrupted.test(text) || /load failed/i.test(text), interruptedCopy],
  [
    /^\[media-error\]/i,
    (_, context) => (hasEnded(context) ? SEE_RECORD : context.submissionNotStarted ? NOT_SENT : CONFIRMING),
  ],
  [
    text => hasInternalErrorDetails(text) || /Request.?id|error code/i.test(text),
    (_, context) => (hasEnded(context) ? SEE_RECORD : isPending(context) ? CONFIRMING : FAILED),
  ],
  [/(?:联系|聯絡|聯繫)Quorvex(?:团队|團隊)/, FAILED],
  [hasChinese, itself],
  [(_, { status }) => status === 404, '资源暂时无法读取，请刷新后重试'],
  [(_, { status }) => status === 403, FORBIDDEN],
]

/**
 * Serves status 401 only. The two login form errors are returned as they are, but only on an exact
 * match. Expiry is tested before 失效, so a text with both reads as expired, and 'Unauthorized' ends
 * at the plain request to sign in.
 */
function signInCopy(text: string) {
  if (['邮箱或密码不正确', '验证码错误或已过期'].includes(text)) return text
  if (/(?:登录|会话).*过期/.test(text)) return '登录已过期，请重新登录'
  return /(?:登录|会话).*失效/.test(text) ? '会话失效，请重新登录' : '请先登录'
}

/**
 * A request that never left outranks the generation status. 'read ECONNRESET' therefore says "not
 * sent" with submissionNotStarted, points to the record once the task has ended, and otherwise
 * asks the user to check the status later.
 */
function interruptedCopy(_: string, context: ErrorContext) {
  if (context.submissionNotStarted) return NOT_SENT
  return hasEnded(context) ? SEE_RECORD : '暂时无法读取服务响应，请稍后查看状态；已有任务不会重复提交'
}
