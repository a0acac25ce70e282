import { nextTick, ref, shallowRef, type Ref } from 'vue'
import type { PromptItem } from '#creative-core/prompt-model'
import { popupRules, showErrorToast, usePopup, type PopupAnchor } from '#renderer/kit'
import type { RichInput } from '#renderer/rich-input'
import type { MentionItem, ReferenceMention } from './reference-menu-rows.ts'

type ReferencePopupOptions = {
  editor: Readonly<Ref<RichInput | undefined>>
  /** The menu's frame, while it is shown. */
  popup: Readonly<Ref<HTMLElement | null>>
  /** What the editor is in: a press there is none outside the menu. */
  host: Readonly<Ref<HTMLElement | null>>
  /** Whether an at sign offers anything here. */
  enabled: () => boolean
  references: () => readonly ReferenceMention[]
  /** Connects an output that isn't connected yet. */
  connect: (key: string) => ReferenceMention | Promise<ReferenceMention> | undefined
}

/** The menu that an at sign opens, and what becomes of the at sign. */
export function useReferencePopup({
  editor,
  popup,
  host,
  enabled,
  references,
  connect,
}: ReferencePopupOptions) {
  const open = ref(false)
  const query = ref('')
  /** The at sign, on the screen. */
  const anchor = shallowRef<PopupAnchor>()
  /** From the at sign to the caret. */
  let mention = ''
  /** The user closed the menu and goes on writing: it stays closed for this at sign. */
  let dismissed = false
  /** Nobody typed the at sign, so it goes with the menu. */
  let placedByButton = false

  function onCaret(before: string, edited: boolean) {
    mention = /@[^@\s]*$/.exec(before)?.[0] ?? ''
    if (!mention) {
      dismissed = false
      return close()
    }
    query.value = mention.slice(1)
    if (edited && !dismissed && enabled()) open.value = true
    if (open.value) anchor.value = { rect: editor.value!.placeBefore(mention.length) }
  }

  function close() {
    open.value = false
    if (placedByButton && mention === '@') editor.value?.deleteBefore(1)
    placedByButton = false
  }

  /** Closes on the user's wish. */
  function dismiss() {
    dismissed = true
    close()
  }

  function openMenu() {
    if (!editor.value || !enabled()) return
    dismissed = false
    editor.value.focus()
    editor.value.insertText('@')
    placedByButton = true
  }

  async function choose(item: MentionItem) {
    const target = editor.value
    const { length } = mention
    if (!target || !length) return
    placedByButton = false
    close()
    try {
      const reference = (await connect(item.id)) ?? references().find(({ id }) => id === item.id)
      await nextTick()
      if (!reference || editor.value !== target) return
      target.focus()
      target.deleteBefore(length)
      insertReference(reference.id)
    } catch (error) {
      dismissed = true
      target.focus()
      showErrorToast(error, '读取引用文件失败')
    }
  }

  function insertReference(key: string) {
    const reference = references().find(({ id }) => id === key)
    if (!reference || !editor.value) return
    close()
    editor.value.focus()
    editor.value.insertItem({ type: 'Mention', id: key, name: reference.name } satisfies PromptItem)
  }

  const { style } = usePopup({ popup, anchor, rules: popupRules.suggestions, owner: host, close })

  return { open, query, style, onCaret, close, dismiss, openMenu, choose, insertReference }
}
