import { hash } from 'node:crypto'
import type { Message } from '@earendil-works/pi-ai'
import { type AgentMetadata, pickSet } from '#agent-core/durable/documents'
import type { StoredConversation } from '#agent-core/single-file/stored-conversation'
import type { AgentStatus } from '#contracts/agent/conversation-view'

/** What an archived file carries so that another store can go on with the conversation. */
export type NativeCheckpoint = {
  version: 1
  timelineId: string
  /** Of the messages that the file showed when this was written. */
  uiHash: string
  metadata: Partial<AgentMetadata>
  activity: { status: AgentStatus; result: string }
  /** What the model had in mind. */
  context: Message[]
}

export const agentArchiveHash = (value: unknown) => hash('sha256', JSON.stringify(value))

export const checkpointMetadata = (metadata: Partial<AgentMetadata> = {}) =>
  pickSet(metadata, [
    'canvasId',
    'locale',
    'agentProfile',
    'teamName',
    'teamMember',
    'delegationDepth',
    'lastUserAnswer',
    'memoryEnabled',
  ])

/** A file's checkpoint, unless its messages have been changed since. */
export function validCheckpoint({ nativeCheckpoint, messages = [] }: StoredConversation) {
  const checkpoint = nativeCheckpoint as NativeCheckpoint | undefined
  const sound = checkpoint?.version === 1 && Array.isArray(checkpoint.context)
  return sound && checkpoint.uiHash === agentArchiveHash(messages) ? checkpoint : undefined
}
