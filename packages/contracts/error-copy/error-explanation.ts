/*
 * Turns a failed request into an explanation with a category, a reason, advice and a billing line.
 * explainUserError takes the message out of the error, has userFacingError make the one-line
 * summary, and gathers both with the context into one set of facts. The first entry of CAUSES that
 * fits those facts may replace category, summary, reason and action; what it leaves out falls back
 * to general copy. Billing is worked out from the context alone, so no cause can change it. The
 * order of CAUSES matters, because broad entries would also catch texts meant for narrower ones.
 */
import { messageOf } from '#contracts/errors'
import { fillPlain, msg } from '#contracts/i18n/message'
import { referenceImageError } from '#contracts/generation/image-error'
import { mediaFailureCopy } from '#contracts/generation/media-error'
import { hasInternalErrorDetails } from './internal-details.ts'
import {
  CONFIRMING,
  FORBIDDEN,
  hasEnded,
  NOT_SENT,
  SIGNS,
  UNAVAILABLE,
  userFacingError,
  type ErrorContext,
} from './user-facing-error.ts'

/** What a failure means for the user: what happened, why, what to do, and what became of the points. */
export type ErrorExplanation = {
  version: 1
  category: string
  summary: string
  reason: string
  action: string
  billing: string
  requestId?: string
  /** Set when a model wrote the reason and the action. */
  source?: 'ai'
}

export type ExplanationContext = ErrorContext & {
  failureStage?: string
  requestId?: string
  /**
   * A number or a plain decimal string; pointsOf treats anything else as unknown.
   */
  chargedPoints?: unknown
  reservedPoints?: unknown
}

export function explainUserError(error: unknown, context: ExplanationContext = {}): ErrorExplanation {
  // Cuts a trailing bracket with the upstream request id, so 'timeout（上游 Request id: abc）' is
  // judged as 'timeout'. Left in, the word 上游 would make hasInternalErrorDetails true for the
  // whole text.
  const text = messageOf(error).replace(/\s*[（(]\s*上游\s*Request id\s*[:：].*[)）]\s*$/is, '')
  const summary = userFacingError(text, context)
  const ended = hasEnded(context)
  // The flag or the wording is enough: '平台参数已变，阻止发送' counts as not sent even with an empty
  // context.
  const notSent = context.submissionNotStarted === true || /尚未发送|尚未提交|阻止发送/.test(text)
  const facts: Facts = { text, context, summary, ended, notSent }
  const cause = CAUSES.find(({ when }) => (typeof when === 'function' ? when(facts) : when.test(text)))
  const found = typeof cause?.copy === 'function' ? cause.copy(facts) : cause?.copy
  const { requestId } = context
  return {
    version: 1,
    category: cause?.category ?? (ended ? 'generation_failed' : 'unknown'),
    summary,
    reason: '当前未能获取足够信息，暂时无法确定具体原因。',
    action: usualAction(facts),
    ...found,
    billing: billingOf(context),
    ...(requestId && /^[\w-]{8,100}$/.test(requestId) && { requestId }),
  }
}

type Facts = {
  text: string
  context: ExplanationContext
  summary: string
  ended: boolean
  notSent: boolean
}
type Copy = { category?: string; summary?: string; reason?: string; action?: string }
type Cause = {
  category?: string
  when: RegExp | ((facts: Facts) => unknown)
  copy?: Copy | ((facts: Facts) => Copy)
}

const LOOK_AGAIN = '稍后查看同一任务的状态，不要重新生成，以免重复扣费。'
const LOST_RESPONSE = '获取响应时连接中断或超时。'
const MODERATION: Copy = {
  reason: '请求被当前模型的内容审核拒绝；现有信息无法确定是描述还是哪份参考素材触发。',
  action: '分别检查描述和参考素材，调整后再试。',
}

/**
 * Advice for causes that bring none of their own. A request id means there is a task to look up,
 * so a plain "try again" is given only without one, when the generation has not ended and nothing
 * says the request was held back.
 */
function usualAction({ notSent, ended, context }: Facts) {
  if (notSent) return NOT_SENT
  if (ended) return '查看任务记录；如需重新生成，请先查看报价再提交。'
  return context.requestId ? LOOK_AGAIN : '请重试'
}

/**
 * Stays empty until the generation has ended and its charge is known. A charge of '12.50' reads as
 * 12.5 points; 0 charged with 20 reserved also says that the reserved points were returned; 0
 * charged with nothing reserved only says that nothing was taken.
 */
function billingOf({ chargedPoints, reservedPoints, ...context }: ExplanationContext) {
  const charged = pointsOf(chargedPoints)
  if (!hasEnded(context) || charged === undefined) return ''
  if (charged > 0) return fillPlain(msg`本次已扣 ${charged} 积分。`)
  return pointsOf(reservedPoints) ? '本次未扣积分，预扣积分已退还。' : '本次未扣积分。'
}

/**
 * Zero is a valid amount and must stay apart from undefined, which means unknown. Negative
 * numbers, NaN and strings such as '-1' or '1e3' give undefined.
 */
function pointsOf(value: unknown) {
  if (typeof value === 'string' && /^\d+(\.\d+)?$/.test(value)) return Number(value)
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined
}

/** The first that fits explains the failure; what it leaves out keeps the usual copy. */
const CAUSES: Cause[] = [
  {
    category: 'result_unavailable',
    when: /^(?:原图暂存期已结束|原图暂存回执缺失|原图回执缺失|原图未能保存，请保留原任务)/,
    // The last wording serves both remaining openings, 原图回执缺失 and 原图未能保存.
    copy: ({ text }) => ({
      reason: text.startsWith('原图暂存期已结束')
        ? '原结果的临时保存期限已结束，系统已停止自动取图。'
        : text.startsWith('原图暂存回执缺失')
          ? '原结果的临时回执缺失，系统不能安全地继续取图。'
          : '系统已停止自动取图，原任务的结果和费用需要人工核对。',
      action: '保留原任务，核对结果和费用，不要重新生成。',
    }),
  },
  {
    category: 'result_saving',
    when: /^生成已完成，(?:正在保存原图|原图保存暂未成功)/,
    copy: {
      reason: '模型已经返回结果，系统正在取回和保存原图。',
      action: '稍后查看同一任务；系统只继续保存原结果，不会重新生成。',
    },
  },
  {
    category: 'result_timeout',
    when: ({ text, context }) =>
      context.failureStage === 'result_timeout' || /^生成超过 30 分钟没有结果/.test(text),
    copy: {
      summary: '生成超过 30 分钟没有结果，已判定失败，预扣积分已退还。',
      reason: '模型服务长时间没有返回结果。',
      action: '可以重新生成；重新生成前请先查看报价。',
    },
  },
  {
    category: 'submission_uncertain',
    when: ({ text, context }) =>
      context.failureStage === 'submission_uncertain' ||
      context.submissionUncertain ||
      /^提交结果未能确认|提交后的响应未能确认/.test(text),
    // The advice to look at the same task holds in both cases; only summary and reason depend on
    // whether it has ended.
    copy: ({ ended }) => ({
      summary: ended ? '生成未完成，预扣积分已退还。' : CONFIRMING,
      reason: ended ? LOST_RESPONSE : '提交后的响应未能确认，任务可能已被接受，目前仍在查询原任务。',
      action: LOOK_AGAIN,
    }),
  },
  {
    category: 'content_moderation',
    when: ({ text, context }) =>
      context.failureStage === 'content_moderation' ||
      /参考素材或描述未通过[^。]{0,40}使用限制|未通过当前模型的内容审核/.test(text),
    copy: { summary: '参考素材或描述未通过当前模型的使用限制，请调整素材或描述后再试', ...MODERATION },
  },
  {
    category: 'generation_cancelled',
    when: ({ context }) => context.generationStatus === 'cancelled',
    // An empty action still overrides usualAction, so a cancelled task comes with no advice.
    copy: ({ summary }) => ({ reason: summary, action: '' }),
  },
  {
    when: ({ text }) => referenceImageError(text) ?? mediaFailureCopy(text),
    copy: ({ text }) => {
      // The message is not taken along, so the summary stays the one userFacingError chose.
      const { category, reason, action } = mediaFailureCopy(text)!
      return { category, reason, action }
    },
  },
  {
    category: 'subscription_required',
    when: /^(?=.*订阅权益提示).*尚未发送/s,
    copy: {
      reason: '平台在选择这个模型时弹出了订阅提示，本次生成尚未发送。',
      action: '在平台窗口核对该模型所需的会员或额度；确认可用后再提交，或手动选择其他模型。',
    },
  },
  {
    category: 'route_mismatch',
    when: /实际请求的.*不一致.*阻止发送/s,
    copy: {
      reason: '平台准备发送的模型或参数与节点选择不一致，Quorvex已在发送前拦截。',
      action: NOT_SENT,
    },
  },
  {
    category: 'not_submitted',
    // Has to follow the subscription and route entries: their texts contain 尚未发送 or 阻止发送 too, so
    // this entry would take them first.
    when: ({ notSent }) => notSent,
    copy: ({ summary }) => ({ reason: summary, action: NOT_SENT }),
  },
  {
    category: 'reference_person_rejected',
    when: SIGNS.person,
    copy: {
      reason: '当前模型将输入图片判定为可能包含真人，因此拒绝本次请求；这不等于已确认图片中是真人。',
      action: '检查并替换带人物面孔的参考图片，或选择明确支持这类素材的模型。',
    },
  },
  {
    category: 'prompt_moderation',
    when: SIGNS.prompt,
    copy: {
      reason: '当前模型明确拒绝了生成描述。服务未指出具体词句，不能确定是哪一段触发审核。',
      action: '检查生成描述，移除可能引起歧义或违反使用限制的内容后再试；重复提交同一描述通常无效。',
    },
  },
  { category: 'content_moderation', when: SIGNS.moderation, copy: MODERATION },
  {
    category: 'login_failed',
    when: /^(?:邮箱或密码不正确|验证码错误或已过期)$/,
    copy: ({ summary }) => ({ reason: summary, action: '' }),
  },
  {
    category: 'login_required',
    // A wrong password can also arrive with status 401, so login_failed must be tried before this.
    when: ({ text, context }) => context.status === 401 || /登录.*(?:过期|失效)|请先登录/s.test(text),
    copy: {
      reason: '当前登录状态无法授权这次操作。',
      action: '重新登录后继续；已有任务用原账号查看，本地项目仍然保留。',
    },
  },
  {
    category: 'insufficient_points',
    // Covers the user's own points. '渠道余额不足' speaks of a short balance as well, but 渠道 is an
    // internal word, so it falls through to service_unavailable.
    when: ({ text }) =>
      SIGNS.noPoints.test(text) && !hasInternalErrorDetails(text) && !/quota|credits/.test(text),
    copy: {
      reason: '当前账号的可用积分不足以支付本次请求。',
      action: '补充积分，或调整生成参数后重新查看报价。',
    },
  },
  {
    category: 'service_unavailable',
    when: ({ text }) =>
      (SIGNS.noPoints.test(text) && hasInternalErrorDetails(text)) ||
      /quota|insufficient|credits?.*exhaust|api.?key|尚未配置|凭据|credential|暂时不可用/is.test(text),
    copy: { reason: '当前模型服务暂时无法接受请求。', action: UNAVAILABLE },
  },
  {
    category: 'connection_interrupted',
    when: ({ text }) => SIGNS.interrupted.test(text) || text.includes('无法读取服务响应'),
    // An ended task gets only a reason here and keeps the usual advice to see the task record.
    // Otherwise the outcome is unknown, and both wordings send the user to the existing task
    // instead of a second submission.
    copy: ({ ended, context }) =>
      ended
        ? { reason: LOST_RESPONSE }
        : {
            reason: '获取服务响应时连接中断或超时；仅凭这一点无法判断模型是否已经完成。',
            action: context.requestId ? LOOK_AGAIN : '提交结果仍待确认，请查看原任务。',
          },
  },
  {
    category: 'reference_unavailable',
    when: /参考.*(?:上传失败|读取失败|下载失败)|failed to (?:fetch|download).*image/is,
    copy: {
      reason: '本次请求所需的参考素材未能被读取。',
      action: '确认参考素材能预览；稍后重试素材传输，不要重复提交状态未确认的生成任务。',
    },
  },
  { category: 'media_unknown', when: /^\[media-error\]|^生成未完成，请查看任务记录。$/i },
  {
    category: 'invalid_input',
    // These words are common, such as 必须 in '时长必须大于 0', so the more specific causes have to be
    // tried first.
    when: ({ text, context }) =>
      context.status === 422 || /不支持|不能超过|请选择|请输入|请先选择|无效|必须|暂无内容/.test(text),
    copy: ({ summary }) => ({ reason: summary, action: '按提示调整素材或参数，再查看报价并提交。' }),
  },
  {
    category: 'rate_limited',
    when: ({ context }) => context.status === 429,
    copy: ({ summary }) => ({ reason: summary, action: summary }),
  },
  {
    category: 'permission_denied',
    // Replaces the summary too: userFacingError tests 403 last, so a harmless Chinese text would
    // otherwise stand there unchanged.
    when: ({ context }) => context.status === 403,
    copy: { summary: FORBIDDEN, reason: FORBIDDEN, action: '请检查当前账号和模型权限。' },
  },
]
