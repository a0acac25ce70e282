import { useSessionStorage } from '@vueuse/core'
import {
  NOTHING_WRITTEN,
  withoutFiles,
  type AgentPendingInput,
} from '#renderer/agent-chat/drafts/conversation-draft'
import { currentScopeProject } from '#renderer/scope'

const NOTHING = { ...NOTHING_WRITTEN, project: '' }
const kept = useSessionStorage('quorvex.agent-message', NOTHING, { shallow: true })

/** Signing in loads the page anew. The message that asked for it is in the input again afterwards. */
export function keepMessage({ prompt: content, mentions, attachments }: AgentPendingInput) {
  kept.value = { content, mentions, attachments: withoutFiles(attachments), project: currentScopeProject() }
}

export const forgetMessage = () => void (kept.value = NOTHING)

/** Only its own project has the files that it names. */
export function takeMessage() {
  const { project, ...written } = kept.value
  if (project !== currentScopeProject()) return undefined
  forgetMessage()
  return written
}
