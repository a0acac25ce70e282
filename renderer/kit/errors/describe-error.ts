import { isRecord, recordOf } from '#contracts/json'
import { translateUi, translateUserError, userErrorText } from '#renderer/i18n'

export type ErrorDescription = {
  message: string
  /** What became of the credits; empty where nobody knows. */
  billing: string
  /** The number by which the service knows the task; empty where there is none. */
  requestId: string
}

/** Sentences that say less than the caller's fallback. The second says enough where there is a task. */
const vague = ['操作失败，请重试', '暂时无法读取服务响应，请稍后查看状态；已有任务不会重复提交']

/** A failure in words for the user, the fallback where they would say nothing; undefined for what is no failure. */
export function describeError(error: unknown, fallback: string): ErrorDescription | undefined {
  if (isCancellation(error)) return
  const { status, generationPending, errorExplanation, requestId } = recordOf(error)
  const explained = isRecord(errorExplanation) && errorExplanation.version === 1 ? errorExplanation : {}
  const task = [explained.requestId, requestId].find(id => /^[\w-]{8,100}$/.test(String(id ?? '')))
  if (generationPending === true && task)
    return { message: translateUi('提交结果仍待确认，请查看原任务。'), billing: '', requestId: String(task) }

  const empty = task ? vague.slice(0, 1) : vague
  const says = (text: string) => text !== '' && !empty.some(each => text === translateUi(each))
  const reasons = [
    translate(explained.summary),
    userErrorText(error, { status: Number(status) || undefined }),
  ]
  const message = reasons.find(says) ?? translateUi(fallback)
  const billing = generationPending === true ? '' : translate(explained.billing)
  return {
    message,
    billing: says(billing) && !message.includes(billing) ? billing : '',
    requestId: String(task ?? ''),
  }
}

const translate = (text: unknown) => (typeof text === 'string' ? translateUserError(text.trim()) : '')

/** What the user cancelled, or what another project outdated, is no failure. */
export function isCancellation(error: unknown) {
  if (error === 'cancel' || error === 'close') return true // how dialogs say that they were dismissed
  return isRecord(error) && (error.name === 'AbortError' || error.scopeChanged === true)
}
