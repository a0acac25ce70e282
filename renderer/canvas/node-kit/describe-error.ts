import type { GenerationErrorExplanation } from '#contracts/generation-records'
import { isRecord } from '#contracts/json'
import { translateUi, translateUserError, userErrorText } from '#renderer/shell'

export type ErrorDescription = {
  message: string
  /** What became of the credits; empty where nobody knows. */
  billing: string
  /** The number by which the service knows the task; empty where there is none. */
  requestId: string
}

/** These say less than whoever calls knows about what was tried. */
const vague = ['操作失败，请重试', '暂时无法读取服务响应，请稍后查看状态；已有任务不会重复提交']

/** A failure in words for the user, the fallback where they would say nothing; undefined for what is no failure. */
export function describeError(error: unknown, fallback: string): ErrorDescription | undefined {
  if (isCancellation(error)) return
  const { status, generationPending, errorExplanation, requestId } = isRecord(error) ? error : {}
  const explained = isRecord(errorExplanation) && errorExplanation.version === 1 ? errorExplanation : {}
  const { summary, billing, requestId: ownId } = explained as Partial<GenerationErrorExplanation>
  const task = [ownId, requestId].find(id => /^[\w-]{8,100}$/.test(String(id ?? '')))
  const isVague = (text: string) =>
    !text || vague.slice(0, task ? 1 : 2).some(each => text === translateUi(each))

  const reason = translate(summary)
  const text = isVague(reason) ? userErrorText(error, { status: Number(status) || undefined }) : reason
  const pending = generationPending === true
  const message =
    pending && task
      ? translateUi('提交结果仍待确认，请查看原任务。')
      : isVague(text)
        ? translateUi(fallback)
        : text
  const cost = pending ? '' : translate(billing)
  return {
    message,
    billing: isVague(cost) || message.includes(cost) ? '' : cost,
    requestId: String(task ?? ''),
  }
}

const translate = (text: unknown) => (typeof text === 'string' ? translateUserError(text.trim()) : '')

/** What the user cancelled, or what another project outdated, is no failure. */
export function isCancellation(error: unknown) {
  if (error === 'cancel' || error === 'close') return true // how dialogs say that they were dismissed
  return isRecord(error) && (error.name === 'AbortError' || error.scopeChanged === true)
}
