/*
 * Holds the message in the input, from the first words or an earlier message reopened for editing
 * until it is handed to `sending`. All state lies in the shared `draft`: its content, attachments
 * and mentions are what the input shows, `editing` names the message being rewritten and sets
 * aside what stood there before, and `rewritten` keeps unfinished rewrites by message id. Text set
 * from code goes through `replace`, whose event tells the input to show it and whether the change
 * can be undone.
 */
import { createEventHook } from '@vueuse/core'
import { ElMessage } from 'element-plus'
import { computed, ref, type Ref } from 'vue'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import type { InputMode } from '#contracts/agent/conversation-view'
import {
  attachmentRefusal,
  MOST_ATTACHMENTS,
  readAttachedText,
  storedForm,
} from '#renderer/agent-chat/attachments/attachment-rules'
import {
  idOfSent,
  NOTHING_WRITTEN,
  type AgentPendingInput,
  type ConversationDraft,
  type Written,
} from '#renderer/agent-chat/drafts/conversation-draft'
import { splitMentionTokens } from '#renderer/agent-chat/mentions/mention-texts'
import type { Sending } from '#renderer/agent-chat/outgoing/sending'
import { translateUi } from '#renderer/i18n'
import { showErrorToast } from '#renderer/kit'

export type WritingOptions = {
  draft: ConversationDraft
  sending: Pick<Sending, 'send'>
  busy: Readonly<Ref<boolean>>
  locked: Readonly<Ref<boolean>>
  restoring: Ref<boolean>
  hasModel: () => boolean
}

export type Writing = ReturnType<typeof useWriting>

/**
 * With `grouping`, equal warnings share one message on the page instead of piling up.
 */
export const warn = (text: string) => void ElMessage.warning({ message: translateUi(text), grouping: true })

/** The message that is being written, or written anew, up to the moment when it is sent. */
export function useWriting({ draft, sending, busy, locked, restoring, hasModel }: WritingOptions) {
  const deliveryMode = ref<InputMode>('followUp')
  // Blank text is no draft, but a file without words is.
  const hasDraft = computed(() => draft.content.trim() !== '' || draft.attachments.length > 0)
  const replaced = createEventHook<{ undoable: boolean }>()
  const sent = createEventHook()

  /** For all that doesn't come from the keyboard: the input shows it. */
  function replace({ content, attachments, mentions }: Written, undoable = true) {
    // Only these three are copied, so `editing` and `rewritten` survive even when a caller passes
    // the whole draft.
    Object.assign(draft, { content, attachments, mentions })
    void replaced.trigger({ undoable })
  }

  function sendFromComposer(mode = deliveryMode.value) {
    if (locked.value || !hasDraft.value) return
    const edited = draft.editing?.message
    if (edited && busy.value) return warn('当前任务仍在执行，请先停止再重发编辑内容')
    if (!hasModel()) return warn('请先选择模型')
    const prompt = draft.content.trim()
    // a chip that was deleted stays known, since undo may bring it back
    const mentions = [
      ...new Set(splitMentionTokens(prompt, draft.mentions).flatMap(({ mention }) => mention ?? [])),
    ]
    const resendFrom = edited && idOfSent(edited)
    // Not awaited: the ledger takes the input before this call returns, and a later failure is
    // recorded on that input. The draft can therefore be emptied right away.
    void sending.send({
      prompt,
      mentions,
      attachments: draft.attachments,
      resendFrom,
      mode: busy.value ? mode : undefined,
    })
    // After an edit, the words set aside when it began return; otherwise the input is emptied.
    // Neither can be undone, or a sent message would reappear.
    if (edited) leaveEditing()
    else replace(NOTHING_WRITTEN, false)
    void sent.trigger()
  }

  function startEditing(message: AgentChatMessage) {
    const { content, attachments, mentions, editing } = draft
    const written = { content, attachments, mentions }
    // Has to run before `editing` changes, as it files the current words under the message being
    // left.
    if (editing) draft.rewritten = { ...draft.rewritten, [idOfSent(editing.message)]: written }
    // The first original is carried along. With "hello" in the input, editing A and then B keeps
    // A's rewrite under A's id, and "hello" still returns when B is done.
    draft.editing = { message, original: editing?.original ?? written }
    const { content: sent, attachments: files = [], mentions: named = [] } = message
    const asSent = { content: sent, attachments: files, mentions: named }
    replace(draft.rewritten?.[idOfSent(message)] ?? asSent, false)
  }

  /** What was sent comes back into the input; what was to replace a message still is. */
  function takeBack({ prompt: content, attachments, mentions, resendFrom }: AgentPendingInput) {
    if (resendFrom) {
      const message = { id: resendFrom, entryId: resendFrom, role: 'user', content } as const
      const { editing, content: words, attachments: files, mentions: named } = draft
      // An edit under way already holds the original. Without one, the words now in the input are
      // set aside before `replace` overwrites them.
      const original = editing?.original ?? { content: words, attachments: files, mentions: named }
      draft.editing = { message, original }
    }
    replace({ content, attachments, mentions })
  }

  function leaveEditing() {
    if (!draft.editing) return
    const { message, original } = draft.editing
    // Drops the rewrite of this message only; those of others wait until they are opened again.
    const { [idOfSent(message)]: _, ...others } = draft.rewritten ?? {}
    draft.rewritten = Object.keys(others).length ? others : undefined
    draft.editing = undefined
    replace(original, false)
  }

  function addAttachments(files: Iterable<File>) {
    // While locked, nothing is added. A refused file is skipped and the rest go on, whereas
    // reaching the limit ends the loop.
    for (const file of locked.value ? [] : files) {
      const refusal = attachmentRefusal(file)
      if (refusal) warn(refusal)
      else if (draft.attachments.length >= MOST_ATTACHMENTS) return warn('每条消息最多添加 20 个附件')
      else {
        draft.attachments = [...draft.attachments, { name: file.name, path: '', mimeType: file.type, file }]
        // The file is shown at once and its stored form made in the background; if that fails,
        // `refuse` takes it out again.
        void storedForm(file).catch(error => refuse(file, error))
      }
    }
  }

  /** Only its content has told that it can't be read. */
  function refuse(file: File, error: unknown) {
    // Found by the file itself, since its index may have shifted in the meantime.
    draft.attachments = draft.attachments.filter(each => each.file !== file)
    showErrorToast(error, '操作失败，请重试')
  }

  const removeAttachment = (index: number) => void (draft.attachments = draft.attachments.toSpliced(index, 1))

  async function restoreTextAttachment(index: number, directory: string) {
    restoring.value = true
    try {
      // Line ends become "\n": "a\r\nb\rc" turns into "a\nb\nc".
      const text = (await readAttachedText(draft.attachments[index]!, directory)).replace(/\r\n?/g, '\n')
      // Comes before `replace`, which writes back the attachments it reads from the draft.
      removeAttachment(index)
      // undo would take the words away and not bring the file back
      replace({ ...draft, content: [draft.content, text].filter(Boolean).join('\n') }, false)
    } catch (error) {
      showErrorToast(error, '还原文本附件失败，请重试')
    }
    // Reached after a failure as well, because the catch doesn't throw again.
    restoring.value = false
  }

  return {
    deliveryMode,
    hasDraft,
    onReplaced: replaced.on,
    onSent: sent.on,
    replace,
    takeBack,
    sendFromComposer,
    startEditing,
    leaveEditing,
    addAttachments,
    removeAttachment,
    restoreTextAttachment,
  }
}
