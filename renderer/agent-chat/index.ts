import { defineAsyncComponent } from 'vue'

// Nothing large is named here: the chat, its rows and its markdown load when they are first shown.
export { default as MessageMarkdown } from './markdown/lazy-message-markdown.vue'
export const ToolMessage = defineAsyncComponent(() => import('./tools/tool-message.vue'))
export { toolCallLabel } from './tools/tool-call-texts.ts'
export type { ToolStepPresentation } from './tools/tool-step.ts'
export type * from './mentions/mention-picker.ts'

/** Opens the chat on a new conversation, with this in its input. */
export { addAgentContext, onAgentContext } from './agent-context.ts'

export { isAgentAtWork, type AgentState } from './agent-state.ts'
export const loadFloatingAgent = () => import('./window/floating-agent.vue')
export type { ChatHost } from './chat-host.ts'
