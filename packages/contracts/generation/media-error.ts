/*
 * Explains failures of media models to users and condenses them for keeping. A raw payload goes
 * through `mediaErrorDiagnostic`, whose single line, like any other error text, can be given to
 * `mediaFailureCopy`; the first matching entry of `RULES` then supplies category and copy.
 * `mediaErrorEvidence` takes a separate path: it walks the causes of a thrown error and gathers
 * codes, status and stage, with the message masked. The rules are read in order, so their position
 * is part of their meaning.
 */
import { messageOf } from '#contracts/errors'
import { isRecord, recordOf } from '#contracts/json'

/** What a user is told about a failed image, video or audio generation. */
export type MediaFailureCopy = { category: string; message: string; reason: string; action: string }

/** Finds the cause of a media failure in the words of the model that reported it. */
export function mediaFailureCopy(error: unknown): MediaFailureCopy | undefined {
  // What follows these marks is cut off, so that its words can't trigger a rule: "一切正常；参考素材=real
  // person" is judged by "一切正常" alone.
  const text = messageOf(error)
    .split(/；参考素材=|（上游 Request id:/i)[0]!
    .trim()
  // The first match wins. Comparing with the copy's own message lets a text that was already
  // translated for the user find its category again.
  const rule = RULES.find(
    ({ signs, copy, ownMessage = true }) =>
      (ownMessage && text === copy.message) || signs.some(sign => sign.test(text)),
  )
  if (!rule) return undefined
  // A copy without a reason repeats its message there, and one without an action gets the general
  // advice.
  const { message, reason = message, action = ADJUST } = rule.copy
  return { category: rule.category, message, reason, action }
}

export type MediaDiagnostic = { code: string; message: string; diagnostic: string }

/** Condenses the failure payload of a media model into one line to classify and keep. */
export function mediaErrorDiagnostic(payload: unknown, fallback = '', status = 0): MediaDiagnostic {
  const body = recordOf(payload)
  const error = recordOf(body.error)
  const detail = recordOf(body.error_detail)
  const reason = recordOf(body.fail_reason)
  // From the most specific place to the least: a `type` counts only when no code stands before it,
  // as in { error: { type: 'x' } }. Numbers are accepted too, so a code of 7 becomes "7".
  const codes = [error.code, detail.code, reason.code, body.code, error.type, body.errCode, body.err_code]
  const code = String(codes.find(isWord) ?? '').slice(0, 100)
  // `error` and `fail_reason` may be objects or plain texts, so both forms are listed. An object
  // in a text's place is passed over by the type check below.
  const messages = [
    ...[error.message, body.error, detail.message, reason.message, body.fail_reason],
    ...[body.message, body.errMsg, body.error_msg, detailText(body.detail), fallback],
  ]
  const message = String(messages.find(text => typeof text === 'string' && text) ?? '').slice(0, 500)
  // The rules look for these tags: 401 and 403 lead to media_unavailable, 429 to media_busy, even
  // without a message. A status outside the list leaves no trace in the line.
  const tags = [
    '[media-error]',
    [401, 403, 413, 429].includes(status) && `[HTTP ${status}]`,
    code && `[${code}]`,
  ]
  return { code, message, diagnostic: [...tags, message].filter(Boolean).join(' ').slice(0, 700) }
}

/**
 * `status` is null when no integer was found; the optional fields are left out rather than set to
 * undefined.
 */
export type MediaErrorEvidence = {
  status: number | null
  error: { code?: string; message: string; codes?: string[]; stage?: string }
}

/** What is kept of a failure for later inspection: masked, and never shown. */
export function mediaErrorEvidence(error: unknown): MediaErrorEvidence {
  const chain = causesOf(error)
  const first = chain[0] ?? {}
  // An error that bundles others in `errors` contributes their codes as well, right after its own.
  // Only texts of 2 to 100 characters that begin with a letter pass, which keeps out numeric codes
  // and whole sentences.
  const codes = chain
    .flatMap(link => [link, ...(Array.isArray(link.errors) ? link.errors.map(recordOf) : [])])
    .map(link => link.code)
    .filter((code): code is string => typeof code === 'string' && /^[a-z][\w.-]{1,99}$/i.test(code))
  const unique = [...new Set(codes)]
  // What the upstream service said, noted on the outermost error, goes before codes found along
  // the chain. For a plain error caused by one with ECONNRESET, the result is ECONNRESET.
  const code = isWord(first.upstreamCode) ? String(first.upstreamCode) : unique[0]
  const stage = chain.map(link => link.mediaTransportStage).find(value => typeof value === 'string')
  // The outermost `upstreamStatus` comes first, then the nearest `mediaHttpStatus`. Values that
  // aren't integers, such as a status kept as text, are skipped.
  const status = [first.upstreamStatus, ...chain.map(link => link.mediaHttpStatus)].find(Number.isInteger)
  return {
    status: (status as number | undefined) ?? null,
    error: {
      ...(code && { code }),
      message: maskSecrets(isWord(first.upstreamMessage) ? String(first.upstreamMessage) : messageOf(error)),
      ...(unique.length && { codes: unique }),
      ...(stage && { stage }),
    },
  }
}

/** Takes addresses and credentials out of a text. */
function maskSecrets(text: string) {
  // The order matters. Bearer tokens go before the labelled values, whose pattern ends at a space
  // and would take just the word "Bearer" and leave the token. Cookies are masked to the end of
  // the line or a closing brace, because one header holds several pairs separated by semicolons:
  // "cookie: a=x; b=y" becomes "cookie: [credential]". The final cut comes after the masking, so
  // it doesn't break a value apart before the patterns see it.
  return text
    .slice(0, 2000)
    .replace(/(?:data:|https?:\/\/)[^\s"'<>]*/gi, '[address]')
    .replace(/\bBearer\s+[^\s"',;}]+|\b(?:sk|quor)[-_][\w-]{6,}/gi, '[credential]')
    .replace(/(cookie["']?\s*[:=]\s*)[^\r\n}]+/gi, '$1[credential]')
    .replace(
      /((?:api[_-]?key|authorization|password|secret|token)["']?\s*[:=]\s*)(?:basic\s+)?[^\s,;}]+/gi,
      '$1[credential]',
    )
    .slice(0, 500)
}

/**
 * Zero counts as a word, the empty text doesn't.
 */
const isWord = (value: unknown) => (typeof value === 'string' && value !== '') || typeof value === 'number'

function detailText(detail: unknown) {
  // A single detail may be a record or the text itself; whatever else comes back here is dropped
  // by the caller's type check.
  if (!Array.isArray(detail)) return isRecord(detail) ? detail.message : detail
  return detail
    .map(recordOf)
    .map(item => item.msg ?? item.message)
    .filter(isWord)
    .join('；')
}

/**
 * The errors from the outermost inwards, at most four. A thrown text gives an empty list, which is
 * why the caller falls back to an empty record.
 */
function causesOf(error: unknown) {
  const chain: Record<string, unknown>[] = []
  // `includes` compares identity, so a chain that leads back to an earlier error ends there.
  for (let link = error; isRecord(link) && chain.length < 4 && !chain.includes(link); link = link.cause) {
    chain.push(link)
  }
  return chain
}

type Copy = { message: string; reason?: string; action?: string }
/** `ownMessage: false`: the copy's message also stands for other causes, so it proves nothing. */
type Rule = { category: string; signs: RegExp[]; copy: Copy; ownMessage?: false }

/**
 * The action for every copy that names none, such as the one for a file that is too large.
 */
const ADJUST = '按提示调整素材或参数，再查看报价并提交。'
const CHECK_BOTH = '分别检查描述和参考素材，调整后再试。'
const REJECTED = '请求被当前模型的内容审核拒绝；现有信息无法确定是描述还是哪份参考素材触发。'

/**
 * Shared by two categories. Given this very message as text, the lookup answers
 * media_model_not_activated, since media_unavailable has `ownMessage: false`.
 */
const UNAVAILABLE: Copy = {
  message: '当前模型暂时不可用，请稍后再试或选择其他模型',
  reason: '当前模型服务暂时无法接受请求。',
  action: '当前模型暂时不可用，请稍后再试或选择其他模型',
}

/**
 * The first pattern takes codes such as `invalid_video_file`, the second sentences such as "Unable
 * to decode the video". `String.raw` keeps `\b` a word boundary; in an ordinary template it would
 * be a backspace.
 */
const unreadable = (kind: 'video' | 'audio') => [
  new RegExp(String.raw`\b(?:invalid_${kind}_(?:file|data|format)|unsupported_${kind}(?:_format)?)\b`, 'i'),
  new RegExp(`(?:failed|unable) to decode (?:the )?${kind}|unsupported ${kind} (?:format|codec|type)`, 'i'),
]

/**
 * Specific rules stand before general ones. `InputImageSensitiveContentDetected` would also fit
 * the broad "sensitive" pattern of media_content_rejected, and the copies that mention 审核 keep
 * their own category only because their rules come earlier. The patterns must not get the `g`
 * flag: `test` would then remember its position from one call to the next.
 */
const RULES: Rule[] = [
  {
    category: 'reference_invalid',
    signs: [
      /\b(?:invalid_image_file|invalid image data|invalid_image_format|unsupported_image(?:_format)?)\b/i,
      /(?:failed|unable) to decode (?:the )?image|image.*decod(?:e|ing) (?:failed|error)/i,
      /unsupported image (?:format|type)/i,
    ],
    copy: {
      message: '参考图片无法解析。请重新导出为 PNG 或 JPEG 后上传；大图请先等比缩小副本。',
      reason: '图片数据无法解析；具体是文件损坏、编码不兼容还是像素尺寸过大，暂时无法确定。',
      action: '逐张重新导出 PNG/JPEG 后上传。大图请等比缩小副本，仅压缩文件大小可能无效。',
    },
  },
  {
    category: 'media_portrait_not_ready',
    signs: [/白名单角色库|(?:portrait|face).{0,30}whitelist/i],
    copy: {
      message: '参考人像尚未通过当前模型的角色校验，请等待素材处理完成后再试；持续失败时请更换参考图片。',
      action: '参考人像尚未通过当前模型的角色校验，请等待素材处理完成后再试；持续失败时请更换参考图片。',
    },
  },
  {
    category: 'media_model_not_activated',
    signs: [
      /not activated the model|activate the model service|\bModelNotOpen\b/i,
      /^当前生成服务尚未获得此模型的使用权限，请选择其他模型或稍后再试。$/,
    ],
    copy: UNAVAILABLE,
  },
  {
    category: 'media_video_invalid',
    signs: unreadable('video'),
    copy: { message: '参考视频无法解析，请重新导出为 MP4 后上传，并确认可以正常播放。' },
  },
  {
    category: 'media_audio_invalid',
    signs: unreadable('audio'),
    copy: { message: '参考音频无法解析，请重新导出为 MP3 或 WAV 后上传，并确认可以正常播放。' },
  },
  {
    category: 'media_output_rejected',
    signs: [
      /Output(?:Image|Video|Audio|Text)SensitiveContentDetected/i,
      /output[_ .-](?:moderation|content[_ .-]policy)/i,
    ],
    copy: { message: '生成结果未通过内容审核，请调整描述或参考素材后再试', action: CHECK_BOTH },
  },
  {
    category: 'media_image_rejected',
    signs: [/InputImageSensitiveContentDetected/i],
    copy: { message: '参考图片未通过内容审核，请更换参考图片后再试', action: CHECK_BOTH },
  },
  {
    category: 'media_prompt_rejected',
    signs: [/InputTextSensitiveContentDetected|text content contains sensitive content/i],
    copy: {
      message: '生成描述未通过当前模型的文本审核',
      reason: '当前模型明确拒绝了生成描述。服务未指出具体词句，不能确定是哪一段触发审核。',
      action: '检查生成描述，移除可能引起歧义或违反使用限制的内容后再试；重复提交同一描述通常无效。',
    },
  },
  {
    category: 'media_reference_person_rejected',
    signs: [/real person|真人/i],
    ownMessage: false,
    copy: {
      message: '参考图片被当前模型判定可能包含真人，未通过图片审核',
      reason: '当前模型将输入图片判定为可能包含真人，因此拒绝本次请求；这不等于已确认图片中是真人。',
      action: '检查并替换带人物面孔的参考图片，或选择明确支持这类素材的模型。',
    },
  },
  {
    category: 'media_content_rejected',
    signs: [/safety_violations=\[[^\]]*\bsexual/i],
    copy: {
      message: '描述或参考图被判定涉及性内容，未通过当前模型的审核，请调整后再试',
      reason: REJECTED,
      action: CHECK_BOTH,
    },
  },
  {
    category: 'media_content_rejected',
    signs: [/moderation|content.?policy|safety|sensitive|敏感|审核|违禁/i],
    ownMessage: false,
    copy: {
      message: '参考素材或描述未通过当前模型的使用限制，请调整素材或描述后再试',
      reason: REJECTED,
      action: CHECK_BOTH,
    },
  },
  {
    category: 'media_reference_unavailable',
    signs: [
      /invalid url specified|timeout\s+while\s+fetching\s+resource/i,
      /(?:failed|unable) to (?:fetch|download|retrieve).{0,40}(?:image|video|audio|reference|resource)/i,
      /(?:image|video|audio|reference).{0,40}(?:download|fetch).{0,20}(?:failed|timeout|timed out)/i,
    ],
    copy: {
      message: '本次请求所需的参考素材未能被读取。',
      action: '确认参考素材能预览；稍后重试素材传输，不要重复提交状态未确认的生成任务。',
    },
  },
  {
    category: 'media_file_large',
    signs: [
      /file[ _-]?(?:size)?.{0,16}(?:too large|exceed)/i,
      /(?:image|video|audio).{0,12}file.{0,12}too large/i,
    ],
    copy: { message: '参考素材文件过大，请减小文件后重新上传，并检查当前模型的素材限制。' },
  },
  {
    category: 'media_parameters',
    signs: [
      /\bInvalidParameter(?:\.\w+)*\b/i,
      /\b(?:invalid|unsupported)_(?:parameter|argument|resolution|duration|aspect_ratio|reference_count)\b/i,
      /(?:duration|resolution|aspect[_ ]ratio|reference (?:count|number)|image (?:size|dimensions)).{0,60}(?:not supported|unsupported|invalid|out of range|must be|exceed)/i,
      /(?:unsupported|invalid).{0,20}(?:resolution|duration|aspect[_ ]ratio)/i,
    ],
    copy: { message: '生成参数不符合当前模型要求，请检查清晰度、比例、时长和参考素材后再试。' },
  },
  {
    category: 'media_unavailable',
    signs: [
      /\[SERVICE_UNAVAILABLE\]|\[HTTP 40[13]\]|grok_media_no_eligible_account|no eligible Grok media accounts/i,
      /insufficient[_ .-](?:quota|balance|credits)|quota[_ .-](?:exceeded|exhausted)|api[_ -]?key/i,
      /invalid[_ .-](?:authentication|credential)|authentication[_ .-](?:failed|error)/i,
      /model[_ .-]not[_ .-]found|model.{0,20}(?:not available|access denied)/i,
    ],
    ownMessage: false,
    copy: UNAVAILABLE,
  },
  {
    category: 'media_busy',
    signs: [/\[HTTP 429\]|\brate_limit(?:_exceeded)?\b|too many requests|overloaded/i],
    copy: {
      message: '模型服务繁忙，请稍后重试',
      reason: '当前模型服务暂时无法接受请求。',
      action: '模型服务繁忙，请稍后重试',
    },
  },
]
