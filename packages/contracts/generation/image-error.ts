/*
 * Turns the failure of an image model into a status, message and code for the caller. The payload
 * is first condensed into one diagnostic line, from which the rules of `media-error.ts` pick a
 * category; the two tables at the end translate that category.
 */
import { mediaErrorDiagnostic, mediaFailureCopy } from './media-error.ts'

/** The copy for a reference image that the model couldn't read, when that is what happened. */
export function referenceImageError(error: unknown) {
  const copy = mediaFailureCopy(error)
  return copy?.category === 'reference_invalid' ? copy : undefined
}

/** How a failed request to an image model is answered. */
export function upstreamImageError(status: number, payload: unknown = {}) {
  const { code, message, diagnostic } = mediaErrorDiagnostic(payload, '', status)
  // This has to come before the general lookup: the diagnostic contains `[InvalidParameter]`,
  // which would otherwise be answered as PARAM_INVALID.
  if (code === 'InvalidParameter' && message.includes('too complex to decompose')) {
    return {
      status: 422,
      message: '这张图层次太复杂，图层拆分失败；请换主体更清晰的图片',
      code: 'LAYER_COMPLEX',
    }
  }
  // The lookup gets the diagnostic rather than the bare message, because a tag such as `[HTTP
  // 403]` is enough to find media_unavailable, and so 503, when the payload is empty.
  const copy = mediaFailureCopy(diagnostic)
  if (copy) {
    return {
      status: STATUSES[copy.category] ?? 422,
      message: copy.message,
      code: CODES[copy.category] ?? copy.category.toUpperCase(),
    }
  }
  if (status === 429) return { status, message: '模型服务繁忙，请稍后重试', code: 'UPSTREAM_BUSY' }
  return {
    status: status >= 500 ? 502 : 422,
    message: '生成未完成，请查看任务记录。',
    code: 'UPSTREAM_FAILED',
  }
}

const STATUSES: Record<string, number> = { media_busy: 429, media_unavailable: 503 }

/**
 * A category that isn't listed answers with its own name in capitals, such as MEDIA_FILE_LARGE.
 */
const CODES: Record<string, string> = {
  reference_invalid: 'IMAGE_INVALID',
  media_busy: 'UPSTREAM_BUSY',
  media_parameters: 'PARAM_INVALID',
  media_output_rejected: 'CONTENT_REJECTED',
  media_content_rejected: 'CONTENT_REJECTED',
  media_image_rejected: 'INPUT_REJECTED',
}
