import { computed, ref, watch } from 'vue'
import { useEditor } from '#renderer/director/editor/store/editor-store'
import { undoDirection } from '#renderer/keys'

type TypedOptions = {
  disabled: () => boolean
  handOn: (text: string) => unknown
  takenBack?: (field: HTMLInputElement) => void
}

/**
 * What somebody types in a field, until it is handed on. Undo first takes that back, and then is for the stage: the
 * browser's own would bring back values that have long been stored otherwise.
 *
 * While the stage saves an edit, its fields stay as they were. What is typed meanwhile is handed on afterwards.
 */
export function useTyped({ disabled, handOn, takenBack }: TypedOptions) {
  const { state } = useEditor()
  const typed = ref<string>()
  /** It shows until the stage has saved it, or refused. */
  let sent: string | undefined
  let isComplete = false

  const locked = computed<boolean>(before => (state.settling && before !== undefined ? before : disabled()))

  const isTyping = () => typed.value !== undefined && typed.value !== sent

  function write(text: string) {
    typed.value = text
    isComplete = false
  }

  function finish() {
    isComplete = true
    if (!state.settling) next()
  }

  function next() {
    const isNew = isTyping()
    sent = isNew && isComplete ? typed.value : undefined
    if (isNew && !isComplete) return
    if (sent !== undefined) handOn(sent)
    if (!state.settling) typed.value = sent = undefined
  }
  watch(
    () => state.settling,
    settling => settling || next(),
  )

  function onKeydown(event: KeyboardEvent) {
    const direction = undoDirection(event)
    if (!isTyping() || !direction) return
    event.preventDefault()
    event.stopPropagation()
    if (direction === 'redo') return
    typed.value = undefined
    takenBack?.(event.target as HTMLInputElement)
  }
  return { typed, locked, isTyping, write, finish, onKeydown }
}
