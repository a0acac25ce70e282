/*
 * Maps command words to the failures that a tester can ask for. `refuseOnRequest` throws, so its
 * caller goes no further with the submission; `endingOnRequest` only returns how an accepted job
 * should end. Neither changes the commands.
 */
import { failure, type StatusError } from '#contracts/errors'
import type { Commands } from '#tools/local-cloud/frame/commands'

/** Submissions that are turned away before anything is accepted. */
const refusals: Record<string, (rest: string) => StatusError> = {
  busy: () => failure('服务繁忙，请稍后重试', 503),
  poor: () => failure('积分不足，请先充值后生成', 402),
  active: rest => failure('这个任务已在生成中', 409, { activeRequestId: rest }),
}

export function refuseOnRequest(commands: Commands) {
  // With several words given, the order of the table decides: `busy` wins over `poor`, wherever
  // they stood in the prompt.
  for (const [word, refusal] of Object.entries(refusals))
    if (word in commands) throw refusal(commands[word] ?? '')
}

export type Ending = { status: 'failed' | 'expired'; error: string; errorExplanation?: object }

/** Jobs that were accepted and then don't give a result. */
const endings: Record<string, Ending> = {
  fail: { status: 'failed', error: '生成失败，请稍后重试' },
  gone: { status: 'expired', error: '任务已过期' },
  missing: { status: 'failed', error: '没有找到这条生成任务' },
  moderated: {
    status: 'failed',
    error: '内容未通过安全审核',
    errorExplanation: {
      version: 1,
      category: 'moderation',
      summary: '内容未通过安全审核',
      reason: '提示词或参考素材可能包含不适合生成的内容',
      action: '请修改后重新生成',
      billing: '本次未扣积分，预扣积分已退还。',
      source: 'platform',
    },
  },
}

/**
 * Gives `undefined` when no word asks for an ending, so the job may run its normal course.
 */
export const endingOnRequest = (commands: Commands) =>
  Object.entries(endings).find(([word]) => word in commands)?.[1]
