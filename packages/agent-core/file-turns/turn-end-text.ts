/*
 * Picks the note for a turn that didn't finish, by its reason first and then by patterns in the
 * failure message, with a general note when nothing matches.
 */
import type { TurnOutcome } from '#agent-core/session/turn-report'
import { translate } from '#runtime-core/translation'

/** Stands under an answer that ended early. */
export function turnEndText({ reason, failureMessage = '' }: TurnOutcome) {
  if (reason === 'aborted') return translate('本轮已停止，已完成的内容保留在上面，可以继续补充要求。')
  if (reason === 'length')
    return translate(
      '这次回复已达到模型的单次输出上限，已收到的内容保留在上面；可以继续补充要求或回复「继续」。',
    )
  // Tested before the connection patterns, so a message such as "fetch failed: 413" gets the note
  // about size.
  if (/413|请求体过大|文件过大|传输上限/.test(failureMessage))
    return translate('对话素材超过传输上限，已完成的内容保留在上面。请新建对话或减少参考素材后继续。')
  if (/terminal response|terminated|fetch failed|net::ERR_|ECONN|socket|连接|网络/i.test(failureMessage))
    return translate('模型连接在回复完成前中断，已收到的内容保留在上面，可以继续补充要求。')
  return translate('本轮中断了；已经完成的部分保留在上面，回复「继续」我就接着做完。')
}
