import { ref } from 'vue'
import { commandKey } from '#renderer/shortcuts'

/**
 * What somebody types in a field, until it is handed on. Undo first takes that back, and then is for the stage: the
 * browser's own would bring back values that have long been stored otherwise.
 */
export function useTyped(takenBack?: (field: HTMLInputElement) => void) {
  const typed = ref<string>()

  function onKeydown(event: KeyboardEvent) {
    if (typed.value === undefined || !(event.ctrlKey || event.metaKey) || commandKey(event) !== 'z') return
    event.preventDefault()
    event.stopPropagation()
    if (event.shiftKey) return
    typed.value = undefined
    takenBack?.(event.target as HTMLInputElement)
  }
  return { typed, onKeydown }
}
