import type { InjectionKey } from 'vue'
import type { AgentFileReference } from './file-references.ts'

/** What a click on a file does, or a request for its menu. Where nobody provides it, files can't be clicked. */
export const openAgentFile: InjectionKey<(event: Event, file: AgentFileReference) => void> =
  Symbol('openAgentFile')
