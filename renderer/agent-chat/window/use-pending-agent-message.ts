/*
 * Waits until a message handed over for this directory can go out, then passes it through the
 * conversation's own draft and composer.
 */
import { watchPostEffect } from 'vue'
import { useChatHost } from '#renderer/agent-chat/chat-host'
import { useWorkspaceStore } from '#renderer/page'
import type { DraftAttachment } from '#renderer/agent-chat/drafts/conversation-draft'
import type { Conversation } from '#renderer/agent-chat/conversation/use-conversation'

/** Sends, once, what another part of the app has handed to the chat. */
export function usePendingAgentMessage({
  directory,
  view,
  draft,
  active,
  locked,
  sending,
  writing,
}: Conversation) {
  const store = useWorkspaceStore()
  const { mentions } = useChatHost()

  watchPostEffect(() => {
    if (store.pendingAgentMessage?.directory !== directory || view.value?.parentFile) return
    // Until all of this holds, the message stays in the store.
    if (!active.value || locked.value || sending.admitting.value || !mentions.currentCanvasId()) return
    const { prompt, attachments, model, reasoningEffort = '' } = store.pendingAgentMessage
    // Emptied before the sending starts, so that another run of the effect finds nothing to send
    // again.
    store.pendingAgentMessage = undefined
    // With neither given, the draft keeps its choice.
    if (model || reasoningEffort) draft.choice = { model: model ?? '', reasoningEffort }
    draft.editing = undefined
    writing.replace({ content: prompt, attachments: attachments as DraftAttachment[], mentions: [] })
    writing.sendFromComposer()
  })
}
