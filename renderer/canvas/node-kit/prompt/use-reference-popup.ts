import { useEventListener, useResizeObserver } from '@vueuse/core'
import { nextTick, ref, shallowRef, type Ref } from 'vue'
import type { PromptItem } from '#creative-core/prompt-model'
import { showErrorToast } from '#renderer/kit'
import type { RichInput } from '#renderer/shell'
import type { MentionItem, ReferenceMention } from './reference-menu-rows.ts'

type ReferencePopupOptions = {
  editor: Readonly<Ref<RichInput | undefined>>
  /** The menu's frame, while it is shown. */
  popup: Readonly<Ref<HTMLElement | null>>
  /** Whether an at sign offers anything here. */
  enabled: () => boolean
  references: () => readonly ReferenceMention[]
  /** Connects an output that isn't connected yet. */
  connect: (key: string) => ReferenceMention | Promise<ReferenceMention> | undefined
}

/** The menu that an at sign opens, and what becomes of the at sign. */
export function useReferencePopup({ editor, popup, enabled, references, connect }: ReferencePopupOptions) {
  const open = ref(false)
  const query = ref('')
  const place = shallowRef({ left: 0, top: 0 })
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
    updatePlace()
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

  function updatePlace() {
    if (!popup.value || !editor.value || !mention) return
    const { offsetWidth: width, offsetHeight: height } = popup.value
    const at = editor.value.placeBefore(mention.length)
    place.value = placePopup(at, { width, height }, { width: innerWidth, height: innerHeight })
  }
  useResizeObserver(popup, updatePlace)
  useEventListener(window, 'resize', updatePlace)

  return { open, query, place, onCaret, close, dismiss, openMenu, choose, insertReference }
}

type Size = { width: number; height: number }
const EDGE = 12
const GAP = 6

/** Below the line, or above it where that has room, and always clear of the window's edges. */
export function placePopup(line: { left: number; top: number; bottom: number }, popup: Size, page: Size) {
  const below = line.bottom + GAP
  const above = line.top - GAP - popup.height
  const top = below + popup.height > page.height - EDGE && above >= EDGE ? above : below
  const clamp = (value: number, size: number, all: number) =>
    Math.max(EDGE, Math.min(value, all - size - EDGE))
  return { left: clamp(line.left, popup.width, page.width), top: clamp(top, popup.height, page.height) }
}
