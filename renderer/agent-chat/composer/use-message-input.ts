/*
 * Binds a rich-text editor to the conversation's draft in both directions. Typing turns the
 * editor's model into the draft's text; when the draft is replaced from outside, the editor is
 * reset from that text and the draft's mentions. A chip carries just an id and a name, and the
 * mention itself is looked up in `draft.mentions`, so the two must be kept together. The editor
 * loads after mounting, and until then insertions do nothing while a wish for focus is remembered.
 */
import { computed, onMounted, onScopeDispose, ref, shallowReactive, shallowRef, watch, type Ref } from 'vue'
import type { AgentMention } from '#contracts/agent/chat-message'
import type { InputMode } from '#contracts/agent/conversation-view'
import { textAttachmentFromPaste } from '#renderer/agent-chat/attachments/attachment-rules'
import { reasonOf } from '#renderer/agent-chat/server/agent-client'
import { useConversation } from '#renderer/agent-chat/conversation/use-conversation'
import { mentionToken, MOST_MENTIONS, TOO_MANY_MENTIONS } from '#renderer/agent-chat/mentions/mention-texts'
import { pastedFiles } from '#renderer/files'
import { translateUi } from '#renderer/i18n'
import { loadRichInput, type RichInput } from '#renderer/rich-input'
import { chipOf, composerLinesFromText, composerText, detectMentionQuery } from './composer-text.ts'
import { warn } from '#renderer/agent-chat/outgoing/use-writing'

/** The editor of the draft. `takeKey` sees every key before it. */
export function useMessageInput(
  element: Readonly<Ref<HTMLElement | null>>,
  takeKey: (event: KeyboardEvent) => unknown,
) {
  const { draft, writing, active, locked, busy } = useConversation()
  const editor = shallowRef<RichInput>()
  const mentionQuery = ref<string>()
  /** The places of the chips in the editor, into which the composer draws them. */
  const chips = shallowReactive(new Set<{ key: string; element: HTMLElement; id: string; name: string }>())

  const enabled = computed(() => active.value && !locked.value)
  const placeholder = computed(() =>
    translateUi(busy.value && writing.deliveryMode.value === 'steer' ? '补充当前任务' : '向Quorvex提问'),
  )
  const lines = () => composerLinesFromText(draft.content, draft.mentions)

  onMounted(async () => {
    const { createRichInput } = await loadRichInput()
    // The component may have gone while the editor was loading.
    if (!element.value) return
    editor.value = createRichInput({
      element: element.value,
      model: lines(),
      label: () => translateUi('消息'),
      placeholder: () => placeholder.value,
      onChange: model => (draft.content = composerText(model)),
      onCaret(before, edited) {
        // Moving the caret to an old "@" doesn't start a query; only an edit does. Once a query is
        // open, caret moves update or end it.
        if (edited || mentionQuery.value !== undefined) mentionQuery.value = detectMentionQuery(before)
      },
      onKey: event => Boolean(takeKey(event)) || sendOnEnter(event),
      drawMention(element, { id, name }) {
        const chip = { key: crypto.randomUUID(), element, id, name }
        chips.add(chip)
        return () => chips.delete(chip)
      },
    })
    element.value.querySelector('.richInput')!.setAttribute('enterkeyhint', 'send')
    editor.value.caretToEnd()
  })
  onScopeDispose(() => editor.value?.destroy())

  watch(placeholder, () => editor.value?.refresh())

  /** It takes the keyboard when the user has come to it or something was put into it, as soon as it can. */
  const wantsFocus = ref(true)
  watch(active, () => (wantsFocus.value = true))
  // Runs before the editor is disabled below, while the focus is still inside, so the wish
  // outlasts the lock and is met on unlocking.
  watch(locked, () => element.value?.contains(document.activeElement) && (wantsFocus.value = true))
  watch(
    [editor, enabled, wantsFocus],
    () => {
      editor.value?.enable(enabled.value)
      if (!editor.value || !enabled.value || !wantsFocus.value) return
      wantsFocus.value = false
      editor.value.focus()
    },
    { flush: 'post' },
  )

  writing.onReplaced(({ undoable }) => {
    editor.value?.reset(lines(), undoable)
    mentionQuery.value = undefined
    wantsFocus.value = true
  })

  function sendOnEnter({ key, shiftKey, ctrlKey, metaKey, repeat }: KeyboardEvent) {
    // While busy, Ctrl or Cmd with Shift+Enter sends in the mode that isn't set: with `steer` set
    // it gives `followUp`. Plain Shift+Enter is left to the editor.
    const otherMode = shiftKey && (ctrlKey || metaKey) && busy.value
    if (key !== 'Enter' || (shiftKey && !otherMode)) return false
    const steers = (writing.deliveryMode.value === 'steer') !== otherMode
    // A held Enter is swallowed without sending again.
    if (!repeat) send(steers ? 'steer' : 'followUp')
    return true
  }

  /** A chip that was pasted from elsewhere has come without what it stands for. */
  function send(mode?: InputMode) {
    if ([...chips].some(({ id }) => !mentionOf(id))) warn('存在无法读取的提及，请删除后重新选择')
    else writing.sendFromComposer(mode)
  }

  const mentionOf = (id: string) => draft.mentions.find(mention => mention.id === id)

  function insertMentions(mentions: AgentMention[]) {
    if (!editor.value || !enabled.value) return
    // Ids are counted, not chips: two chips with one id and one new mention make 2. Beyond the
    // limit none of the new ones goes in.
    if (new Set([...chips, ...mentions].map(({ id }) => id)).size > MOST_MENTIONS)
      return warn(TOO_MANY_MENTIONS)
    draft.mentions = [...draft.mentions, ...mentions]
    if (mentionQuery.value !== undefined) editor.value.deleteBefore(mentionQuery.value.length + 1)
    for (const mention of mentions) editor.value.insertItem(chipOf(mention))
    editor.value.focus()
  }

  const removeDraftMention = (id: string) =>
    writing.replace({ ...draft, content: draft.content.replaceAll(mentionToken(id), '') })

  /** Files and long texts become attachments; all else is the editor's. */
  function pasteIntoInput(event: ClipboardEvent) {
    const files = pastedFiles(event)
    try {
      // Files win over text that was copied along with them.
      const text = files.length
        ? undefined
        : textAttachmentFromPaste(event.clipboardData?.getData('text/plain') ?? '')
      if (!text && !files.length) return
      writing.addAttachments(text ? [text] : files)
    } catch (error) {
      // A text too long even for a file is reported, and the paste is still swallowed below, so
      // that it doesn't land in the input.
      warn(reasonOf(error, '无法添加文本附件'))
    }
    event.preventDefault()
    event.stopPropagation()
  }

  const focus = () => enabled.value && editor.value?.focus()
  return {
    enabled,
    chips,
    mentionQuery,
    mentionOf,
    insertMentions,
    removeDraftMention,
    pasteIntoInput,
    send,
    focus,
  }
}
