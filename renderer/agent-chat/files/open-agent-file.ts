import { computed, inject, type InjectionKey } from 'vue'
import type { AgentFileReference } from './file-references.ts'

/** What a click on a file does, or a request for its menu. Where nobody provides it, files can't be clicked. */
export const openAgentFile: InjectionKey<(event: Event, file: AgentFileReference) => void> =
  Symbol('openAgentFile')

/** For a text that may name a file: which one, and what a click on it or a request for its menu does. */
export function useNamedFile(find: () => AgentFileReference | undefined) {
  const open = inject(openAgentFile, undefined)
  const file = computed(() => open && find())

  function openFile(event: Event) {
    if (!file.value) return
    event.preventDefault()
    event.stopPropagation()
    open!(event, file.value)
  }
  return { file, openFile }
}
