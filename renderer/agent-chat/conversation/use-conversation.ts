/*
 * Joins a conversation's server view, its local draft and the user's actions into one object,
 * which components below the provider share. Views from the tab, the observe stream and the
 * replies to stop and delete all pass through `mergeConversationView`, which brings the history,
 * the view and the ledger of pending inputs up to date together. Sending, writing, input actions
 * and the stream build on one another, so their order of creation matters and some links are
 * functions that run later. Stopping and deleting set flags that feed `locked`, and their results
 * are dropped once the scope has ended.
 */
import { computed, inject, onScopeDispose, provide, ref, shallowRef, watch, type InjectionKey } from 'vue'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import type { ConversationView } from '#contracts/agent/conversation-view'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { TEXT_MODEL_FAILURES } from '#contracts/models/text-model-errors'
import { uploadAttachments } from '#renderer/agent-chat/attachments/upload-attachments'
import { useChatHost } from '#renderer/agent-chat/chat-host'
import { inputTitle } from '#renderer/agent-chat/mentions/mention-texts'
import { readMentionAgain } from '#renderer/agent-chat/mentions/read-mention-again'
import { useWriting } from '#renderer/agent-chat/outgoing/use-writing'
import { createInputActions } from '#renderer/agent-chat/outgoing/input-actions'
import { createInputLedger } from '#renderer/agent-chat/outgoing/input-ledger'
import { createSending } from '#renderer/agent-chat/outgoing/sending'
import { forgetMessage, keepMessage } from '#renderer/agent-chat/outgoing/message-for-sign-in'
import {
  agentQuestionDrafts,
  agentQuestionReply,
  pruneQuestionDrafts,
} from '#renderer/agent-chat/question/question-drafts'
import { personalizationSettings } from '#renderer/app-settings'
import { createWorkspaceFileClient } from '#renderer/files'
import { showErrorToast, showNodeErrorNotice } from '#renderer/kit'
import { onPageSave } from '#renderer/page'
import { createAgentClient } from '#renderer/agent-chat/server/agent-client'
import { type ConversationDraft, idOfSent } from '#renderer/agent-chat/drafts/conversation-draft'
import { NO_HISTORY, withPage, withView } from './shown-history.ts'
import { NOT_STOPPED, requestStop } from '#renderer/agent-chat/server/stop-conversation'
import { useModelChoice } from './use-model-choice.ts'
import { disconnected, useObserveStream } from '#renderer/agent-chat/server/use-observe-stream'
import { hasOpenQuestion, waitsForUser } from '#renderer/agent-chat/server/waits-for-user'

export type ConversationOptions = {
  /** As the tab has read it; absent for one that the server has yet to create. */
  initialSession?: ConversationView
  draft: ConversationDraft
  /**
   * Functions, so that each use asks for the state of the moment rather than that at creation.
   */
  active: () => boolean
  disabled: () => boolean
  onCreated: (file: string) => void
  onSent: (text: string) => void
  open: (file: string) => void
}

export type Conversation = ReturnType<typeof createConversation>

const key: InjectionKey<Conversation> = Symbol('conversation')

/**
 * Must run during a component's setup, since it injects the chat host and provides to descendants.
 * The question drafts and the way to reply go under separate keys, so a question can be answered
 * without the whole conversation.
 */
export function provideConversation(options: ConversationOptions) {
  const conversation = createConversation(options)
  provide(key, conversation)
  provide(agentQuestionDrafts, options.draft.questionDrafts)
  provide(agentQuestionReply, conversation.sending.replyWith)
  return conversation
}

export const useConversation = () => inject(key)!

/** One conversation: the server's view of it, and what the user can do to it. The page never edits the transcript. */
function createConversation({ initialSession, draft, active, disabled, ...tab }: ConversationOptions) {
  const host = useChatHost()
  const client = createAgentClient(host.directory)
  const file = ref(initialSession?.file ?? '')
  const view = shallowRef<ConversationView>()
  // A view without a `nativeId` doesn't count, so no compacting or retrying is reported from it.
  const durableView = computed(() => (view.value?.nativeId === undefined ? undefined : view.value))
  const history = shallowRef(NO_HISTORY)
  const historyLoading = ref(false)
  const stopping = ref(false)
  const deletingMessageId = ref('')
  /** Something is on its way back into the input. */
  const restoring = ref(false)

  const compacting = computed(() => durableView.value?.compacting ?? false)
  // `sending` is made further down, which works because a computed runs when it's first read.
  const busy = computed(
    (): boolean => sending.admitting.value || Boolean(view.value?.running) || compacting.value,
  )
  const locked = computed(
    () => disabled() || deletingMessageId.value !== '' || restoring.value || stopping.value,
  )
  /** Why the last turn failed. */
  const turnFailure = computed(() => {
    // Hidden while busy, as the failure belongs to the turn before.
    const { lastFailure, messages = [] } = view.value ?? {}
    if (busy.value || !lastFailure) return undefined
    const { error } = messages.at(-1) ?? {}
    return error === TEXT_MODEL_FAILURES.silent ? error : lastFailure.message
  })
  /** How many of the user's later messages go when the edited one is sent. */
  const laterMessages = computed(() => {
    const { messages } = history.value
    const edited = draft.editing?.message
    // For user, agent, user, agent, user with the first being edited, `at` is 0 and the answer 2.
    // An edited message that isn't among those loaded gives 0.
    const at = messages.findIndex(message => edited && idOfSent(message) === idOfSent(edited))
    return at < 0 ? 0 : messages.slice(at + 1).filter(({ role }) => role === 'user').length
  })
  const asks = computed(() => view.value !== undefined && hasOpenQuestion(view.value))
  const needsAttention = computed(() => view.value !== undefined && waitsForUser(view.value))

  const choice = useModelChoice(draft, () => view.value)
  const ledger = createInputLedger(draft)
  const sending = createSending({
    client,
    ledger,
    file,
    locked,
    settings: () =>
      choice.model.value && {
        providerId: choice.model.value.providerId,
        modelId: choice.model.value.modelId,
        thinkingLevel: choice.reasoningEffort.value || 'off',
        memoryEnabled: personalizationSettings.value.memoryEnabled,
        canvas: host.mentions.currentCanvasId() ? { id: host.mentions.currentCanvasId() } : undefined,
      },
    async upload(input, signal) {
      // Mentions are read again before the first file is stored, so if one of them rejects, this
      // call has uploaded nothing.
      input.mentions = await Promise.all(
        input.mentions.map(mention => readMentionAgain(mention, host.mentions, signal)),
      )
      await uploadAttachments(input, createWorkspaceFileClient(host.directory), signal)
    },
    // Wrapped in a function because `stream` is created below and doesn't exist yet.
    waitForObserver: (signal): Promise<string> => stream.waitForObserver(signal),
    onCreated: tab.onCreated,
    onSent(text, inputId) {
      forgetMessage(inputId)
      tab.onSent(text)
    },
    onSignedOut: keepMessage,
    onFailed(input) {
      // The notice is for a conversation that the user has turned away from; one whose scope has
      // ended says nothing.
      if (active() || gone) return
      const told = msg`“${inputTitle(input)}”没有发出去，可以在对话中重试`
      showNodeErrorNotice(failure(told), '发送失败')
    },
  })
  const writing = useWriting({
    draft,
    sending,
    busy,
    locked,
    restoring,
    hasModel: () => !!choice.model.value,
  })
  // a queued answer would wait for the end of the turn that waits for it
  watch(asks, (waiting, _, onEnd) => {
    if (!waiting) return
    // From `followUp`, say, it goes to `steer` while a question is open, and back once none is.
    const usual = writing.deliveryMode.value
    writing.deliveryMode.value = 'steer'
    onEnd(() => (writing.deliveryMode.value = usual))
  })
  const inputs = createInputActions({ client, ledger, sending, writing, file, locked, restoring })
  // Needs the ledger and `inputs`, and comes after the watch on `asks`: that watch isn't
  // immediate, so it notices a question in the first view just because the view arrives later.
  if (initialSession) mergeConversationView(initialSession)

  // when the user turns away, a message that is being submitted isn't cut off, and the agent's questions still call
  const stream = useObserveStream({
    client,
    file: () => file.value,
    wanted: () => active() || sending.admitting.value || Boolean(view.value?.running),
    durable: () => durableView.value !== undefined || (!view.value && file.value !== ''),
    onView: mergeConversationView,
  })

  let gone = false
  const stopSaving = onPageSave(sending.settled) // who sends and leaves at once has sent
  onScopeDispose(() => {
    // Set before the sends are cancelled, so that `onFailed` stays silent about them.
    gone = true
    stopSaving()
    void sending.cancelSends(disconnected())
  })

  function mergeConversationView(next: ConversationView) {
    pruneQuestionDrafts(draft.questionDrafts, next)
    // A page under way must be known here: what slides out of the view is then kept even with
    // nothing older loaded. Otherwise the cursor could move and the page be dropped on arrival.
    history.value = withView(history.value, next, historyLoading.value)
    view.value = next
    for (const lost of ledger.reconcilePendingInputs(next)) void inputs.checkInputReceipt(lost)
  }

  /** What comes back after the user has left the conversation is dropped, and so is its failure. */
  async function attempt<Result>(failed: string, asked: Promise<Result>, take: (result: Result) => void) {
    // An error thrown by `take` is caught here too, which is how callers refuse a wrong reply.
    // Since failures end here as a toast, callers go on to clear their flags.
    try {
      const result = await asked
      if (!gone) take(result)
    } catch (error) {
      if (!gone) showErrorToast(error, failed)
    }
  }

  async function stopConversation() {
    if (stopping.value || !busy.value) return
    stopping.value = true
    // Sends are ended before the server is asked to stop. `file` is read after that wait, and when
    // it's still empty no stop is requested.
    await sending.cancelSends(failure('发送已取消，可重试或撤回', 409))
    if (file.value)
      await attempt(NOT_STOPPED, requestStop(client, file.value), last => last && mergeConversationView(last))
    stopping.value = false
  }

  const forkFromMessage = ({ id, entryId = id }: AgentChatMessage) =>
    attempt('无法新开聊天', client.fork(file.value, entryId), forked => {
      if (!forked.file) throw failure('无法新开聊天', 502)
      tab.open(forked.file)
    })

  async function deleteMessage({ id, replyTo }: AgentChatMessage, entryIds: string[]) {
    if (locked.value || busy.value) return
    // Locks the conversation until the reply, so a second deletion returns at the check above.
    deletingMessageId.value = id
    const which = replyTo ? { replyTo } : { entryIds }
    await attempt('删除消息失败', client.removeMessage(file.value, which), next => {
      // A reply about another conversation must not replace this one's view.
      if (next.file !== file.value) throw failure('删除消息失败', 502)
      mergeConversationView(next)
    })
    deletingMessageId.value = ''
  }

  async function loadEarlierMessages() {
    // Kept to be compared on arrival: if the cursor has moved or an edit has changed the revision,
    // `withPage` leaves the history as it is.
    const before = history.value.cursor
    if (!before || historyLoading.value) return
    historyLoading.value = true
    await attempt('读取历史未完成，请重试', client.history(file.value, before), page => {
      history.value = withPage(history.value, before, page)
    })
    historyLoading.value = false
  }

  return {
    directory: host.directory,
    active: computed(active),
    empty: computed(() => !history.value.messages.length && !draft.pendingInputs.length && !disabled()),
    retrying: computed(() => durableView.value?.retrying),
    reconnecting: stream.reconnecting,
    ...{ file, view, history, draft, choice, sending, writing, inputs },
    ...{
      busy,
      locked,
      compacting,
      turnFailure,
      laterMessages,
      stopping,
      deletingMessageId,
      historyLoading,
      needsAttention,
    },
    ...{ stopConversation, forkFromMessage, deleteMessage, loadEarlierMessages, open: tab.open },
  }
}
