import type { ConversationView, InputMode } from '#contracts/agent/conversation-view'
import {
  createInput,
  type AgentPendingInput,
  type ConversationDraft,
} from '#renderer/agent-chat/drafts/conversation-draft'

/** What has become of an input, as far as the page has heard. */
export type Settlement = 'applied' | 'queued' | 'cancelled'

export type InputLedger = ReturnType<typeof createInputLedger>

/** A later word of lower rank is stale: the stream and the replies arrive in any order. */
const RANKS: Record<Settlement, number> = { queued: 1, cancelled: 2, applied: 3 }

/** The inputs that the conversation hasn't taken yet, and all that is known of their fate. */
export function createInputLedger(draft: Pick<ConversationDraft, 'pendingInputs'>) {
  const settlements = new Map<string, Settlement>()
  /** Removed by the user, or replaced: views that still list them as paused don't bring them back. */
  const withdrawn = new Set<string>()
  for (const { id, status } of draft.pendingInputs) if (status === 'cancelled') settlements.set(id, status)

  const find = (id: string) => draft.pendingInputs.find(input => input.id === id)
  const has = (input: AgentPendingInput) => draft.pendingInputs.includes(input)

  function add(fields: Partial<AgentPendingInput>) {
    const input = createInput(fields)
    draft.pendingInputs = [...draft.pendingInputs, input]
    return input
  }

  function remove(input: AgentPendingInput, successor?: AgentPendingInput) {
    if (has(input))
      draft.pendingInputs = draft.pendingInputs.flatMap(each => (each === input ? (successor ?? []) : each))
  }

  /** Takes news of an input, and shows what holds after it. */
  function settle(input: AgentPendingInput, news: Settlement, mode?: InputMode) {
    const known = settlements.get(input.id)
    const holds = known && RANKS[known] > RANKS[news] ? known : news
    settlements.set(input.id, holds)
    input.status = holds === 'cancelled' ? holds : 'queued'
    input.error = holds === 'cancelled' ? '这条提交已结束，移回输入框后可重新发送' : undefined
    if (holds === 'queued' && mode) input.mode = mode
    if (holds === 'applied') remove(input)
    return holds
  }

  /** Gives the inputs that have left the server's queue without a trace. */
  function reconcilePendingInputs(view: ConversationView) {
    if (view.nativeId === undefined) return []
    const { messages, pendingInputs, pausedInputs, answeredInputIds } = view
    const isTaken = (id: string) =>
      answeredInputIds.includes(id) ||
      messages.some(message => message.role === 'user' && (message.id === id || message.entryId === id))

    for (const input of draft.pendingInputs) if (isTaken(input.id)) settle(input, 'applied')

    for (const { entryId: id, content: prompt, submissionId, mode = 'steer', ...rest } of pendingInputs) {
      if ((settlements.get(id) ?? 'queued') !== 'queued') continue
      const input = find(id) ?? add({ id, prompt, ...lists(rest) })
      input.submissionId = submissionId
      settle(input, 'queued', mode)
    }

    for (const { id, content: prompt, submissionId, mode, ...rest } of pausedInputs) {
      const resumed = draft.pendingInputs.some(({ resumeInputId }) => resumeInputId === id)
      if (withdrawn.has(id) || resumed || isTaken(id) || find(id)?.status === 'cancelled') continue
      const input = find(id) ?? add({ id, prompt, submissionId, mode, ...lists(rest) })
      settle(input, 'cancelled')
      input.error = undefined
    }

    return draft.pendingInputs.filter(
      ({ id, status }) => status === 'queued' && !pendingInputs.some(({ entryId }) => entryId === id),
    )
  }

  return {
    all: () => draft.pendingInputs,
    has,
    add,
    settle,
    settlementOf: ({ id }: AgentPendingInput) => settlements.get(id),
    reconcilePendingInputs,
    withdraw(input: AgentPendingInput, successor?: AgentPendingInput) {
      withdrawn.add(input.id)
      settlements.set(input.id, 'cancelled')
      remove(input, successor)
    },
  }
}

const lists = ({
  attachments = [],
  mentions = [],
}: Partial<Pick<AgentPendingInput, 'attachments' | 'mentions'>>) => ({
  attachments,
  mentions,
})

/** Waits for its turn or for the user, beside the transcript; the others stand at its end. */
export const standsAside = ({ mode, status }: AgentPendingInput) =>
  mode === 'followUp' || status === 'failed' || status === 'cancelled'
