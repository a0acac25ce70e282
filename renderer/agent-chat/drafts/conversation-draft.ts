import { shallowReactive } from 'vue'
import type { AgentAttachment, AgentChatMessage, AgentMention } from '#contracts/agent/chat-message'
import type { InputMode } from '#contracts/agent/conversation-view'
import type { QuestionDrafts } from '#renderer/agent-chat/question/question-drafts'

/** Until it is uploaded it holds its file, and has no path. */
export type DraftAttachment = AgentAttachment & { file?: File }

/** A message as the user writes it. Its lists are replaced, never changed. */
export type Written = { content: string; attachments: DraftAttachment[]; mentions: AgentMention[] }

/** A message on its way into the conversation. Once that has taken it, the record goes. */
export type AgentPendingInput = {
  /** However often it is sent under this id, it is one message. */
  id: string
  submissionId?: number
  prompt: string
  attachments: DraftAttachment[]
  mentions: AgentMention[]
  status: 'waiting' | 'sending' | 'queued' | 'failed' | 'cancelled'
  mode?: InputMode
  /** The sent message that it replaces, with all that came after it. */
  resendFrom?: string
  /** The paused input that it sends again. */
  resumeInputId?: string
  /** A message key. */
  error?: string
}

/** All that the server doesn't know yet. */
export type ConversationDraft = Written & {
  pendingInputs: AgentPendingInput[]
  questionDrafts: QuestionDrafts
  /** Chosen here, until the conversation shows the same. */
  choice?: { model: string; reasoningEffort: string }
  /** The sent message that the input holds, and what it held before. */
  editing?: { message: AgentChatMessage; original: Written }
  /** What was begun in place of other sent messages, by their ids. */
  rewritten?: Record<string, Written>
}

export const NOTHING_WRITTEN: Written = { content: '', attachments: [], mentions: [] }

/** To be stored. One that isn't in the project yet has no path: if a crash takes it, the user is told its name. */
export const withoutFiles = (attachments: DraftAttachment[]): DraftAttachment[] =>
  attachments.map(({ file: _, ...stored }) => stored)

/** By which the server knows a sent message. */
export const idOfSent = ({ entryId, id }: AgentChatMessage) => entryId ?? id

export const createDraft = () =>
  shallowReactive<ConversationDraft>({
    ...NOTHING_WRITTEN,
    pendingInputs: [],
    questionDrafts: shallowReactive(new Map()),
  })

export const createInput = (fields: Partial<AgentPendingInput>) =>
  shallowReactive<AgentPendingInput>({
    id: crypto.randomUUID(),
    prompt: '',
    attachments: [],
    mentions: [],
    status: 'waiting',
    ...fields,
  })
