import { ref } from 'vue'
import { undoDirection } from '#renderer/keys'

/**
 * What somebody types in a field, until it is handed on. Undo first takes that back, and then is for the stage: the
 * browser's own would bring back values that have long been stored otherwise.
 */
export function useTyped(takenBack?: (field: HTMLInputElement) => void) {
  const typed = ref<string>()

  function onKeydown(event: KeyboardEvent) {
    const direction = undoDirection(event)
    if (typed.value === undefined || !direction) return
    event.preventDefault()
    event.stopPropagation()
    if (direction === 'redo') return
    typed.value = undefined
    takenBack?.(event.target as HTMLInputElement)
  }
  return { typed, onKeydown }
}
