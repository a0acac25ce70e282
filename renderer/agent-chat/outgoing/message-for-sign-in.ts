import { useSessionStorage } from '@vueuse/core'
import {
  withoutFiles,
  type AgentPendingInput,
  type Written,
} from '#renderer/agent-chat/drafts/conversation-draft'
import { currentScopeProject } from '#renderer/scope'

type KeptMessage = Written & { id: string; project: string }

const kept = useSessionStorage<KeptMessage[]>('quorvex.agent-messages', [], { shallow: true })

/** Signing in loads the page anew. The messages that asked for it are in the input again afterwards. */
export function keepMessage({ id, prompt: content, mentions, attachments }: AgentPendingInput) {
  const message = { id, content, mentions, attachments: withoutFiles(attachments) }
  forgetMessage(id)
  kept.value = [...kept.value, { ...message, project: currentScopeProject() }]
}

/** It was sent after all, or the user doesn't want it any more. */
export const forgetMessage = (id: string) => void (kept.value = kept.value.filter(each => each.id !== id))

/** All as one. Only their own project has the files that they name. */
export function takeMessages(): Written | undefined {
  const { own = [], others = [] } = Object.groupBy(kept.value, ({ project }) =>
    project === currentScopeProject() ? 'own' : 'others',
  )
  kept.value = others
  return own.length
    ? {
        content: own.map(({ content }) => content).join('\n\n'),
        mentions: [...new Map(own.flatMap(each => each.mentions).map(each => [each.id, each])).values()],
        attachments: own.flatMap(({ attachments }) => attachments),
      }
    : undefined
}
