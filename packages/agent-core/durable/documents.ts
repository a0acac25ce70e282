import {
  type ConversationId,
  defineDoc,
  type EntryId,
  type JsonObject,
  type TaskId,
} from '@earendil-works/pi-durable'
import { NEW_CONVERSATION_NAME } from '#contracts/agent/conversation-ids'
import type {
  AgentFailure,
  AgentStatus,
  PausedInput,
  SubAgentSummary,
} from '#contracts/agent/conversation-view'
import type { QuestionContent } from '#contracts/agent/question'

/** An answer as documents keep it. */
export type StoredAnswer = { answer: string } | { values: JsonObject } | { skipped: true }

export type UserAnswer = {
  title: string
  question: string
  fields: { id: string; label: string; type: string }[]
  answer: StoredAnswer
  /** The steering message that served as the answer. */
  inputId?: string
}

/** What the app knows of a conversation beside its log. */
export type AgentMetadata = {
  file: string
  name: string
  parentFile: string
  parentId?: ConversationId
  /** New with every conversation and fork: forks share entry numbers with their source. */
  timelineId?: string
  providerId?: string
  modelId?: string
  thinkingLevel?: string
  contextWindow?: number
  canvasId?: string
  locale: string
  memoryEnabled?: boolean
  localDirectory?: string
  createdAt?: string
  updatedAt?: string
  stoppedAt?: string
  status?: AgentStatus
  /** The beginning of the last final answer. */
  result?: string
  deleted?: boolean
  pausedInputs?: PausedInput[]
  answeredSubmissionIds?: number[]
  lastUserAnswer?: UserAnswer
  agentSessionFile?: string
} & ChildMetadata &
  HistoryMetadata

type ChildMetadata = {
  task?: string
  delegationIndex?: number
  delegationDepth?: number
  /** The entry in the parent's log that holds the order for it. */
  orderedIn?: EntryId
  agentProfile?: string
  /** The latest job; null once the user has written to the child directly. */
  jobTaskId?: TaskId | null
  /** The job that delivers the task, and whether it has. */
  initialJobId?: TaskId
  initialAdmitted?: boolean
  lastQueuedJobId?: TaskId
  admittedJobId?: number
}

/** The sub-agents that the imported project file listed. The key is that of documents already stored. */
export const IMPORTED_SUB_AGENTS = 'legacySubAgents'

/** Left by an import or by an edit of the history. */
type HistoryMetadata = {
  sourceSessionFile?: string
  sourceUiHash?: string
  [IMPORTED_SUB_AGENTS]?: SubAgentSummary[]
  importedFailure?: AgentFailure | null
  /** How the tasks up to this one ended no longer counts. */
  historyTaskId?: number
  presentationRevision?: number
  teamName?: string
  teamMember?: string
}

/** What all our documents have in common. */
export const DOCUMENT = {
  version: 1,
  checkpointWhen: (_value: unknown, _ops: unknown, { deltasSinceBase }: { deltasSinceBase: number }) =>
    deltasSinceBase >= 63,
}

export const CONVERSATION_DOCUMENT = {
  ...DOCUMENT,
  scope: 'conversation',
  history: 'latest',
  fork: 'initial',
} as const

export const METADATA_KIND = 'quorvex.agent'

export const AgentMetadata = defineDoc<AgentMetadata>({
  ...CONVERSATION_DOCUMENT,
  kind: METADATA_KIND,
  initial: () => ({ file: '', name: NEW_CONVERSATION_NAME, parentFile: '', locale: 'zh-CN' }),
})

/** One for each call of `askUser`. */
export const AgentQuestion = defineDoc<{
  status: 'pending' | 'answered' | 'expired'
  question: QuestionContent | null
  answer: StoredAnswer | null
}>({
  ...DOCUMENT,
  kind: 'quorvex.question',
  scope: 'task',
  initial: () => ({ status: 'pending', question: null, answer: null }),
})

export const GENERATION_TASK = 'pi.generation'
export const CHILD_JOB_TASK = 'quorvex.child-job'

/** Of a result or an input that is kept beside the log. */
export const KEPT_TEXT_LENGTH = 4000

/** A copy that a document takes: it refuses `undefined`, and its drafts end with their commit. */
export const plain = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value))

/** The named fields, without those that are unset. */
export function pickSet<Source extends object, Key extends keyof Source>(
  source: Source,
  keys: readonly Key[],
) {
  const set = keys.filter(key => source[key] !== undefined && source[key] !== null)
  return Object.fromEntries(set.map(key => [key, source[key]])) as Partial<Pick<Source, Key>>
}

/** What forks and sub-agents take over from the conversation they come from. */
export const inheritedMetadata = (source: AgentMetadata) =>
  pickSet(source, [
    'providerId',
    'modelId',
    'thinkingLevel',
    'canvasId',
    'locale',
    'contextWindow',
    'localDirectory',
    'memoryEnabled',
  ])

export const now = () => new Date().toISOString()
