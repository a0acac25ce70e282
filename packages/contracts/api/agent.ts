import type { CanvasCallOutcome, CanvasPageState } from '#contracts/agent/canvas-messages'
import type {
  AgentReply,
  AgentSubmitRequest,
  ConversationListReply,
  InputUpdate,
  RemovedConversations,
} from '#contracts/agent/conversation-requests'
import type { ConversationView, HistoryPage } from '#contracts/agent/conversation-view'
import type { QuestionAnswer } from '#contracts/agent/question'
import type { NodeTurnRequest } from '#contracts/agent/turn-events'
import type { JsonRecord } from '#contracts/json'
import { get, patch, post, remove } from './endpoint.ts'

const AGENT = '/api/agent'

/** The key of the page's project. */
type InProject = { directory: string }
type Conversation = InProject & { sessionFile: string }
/** By the server's number where that is known, else by the page's id. */
type NamedInput = Conversation & { inputId?: string; submissionId?: number }
type Answer = InProject & { callId: string } & QuestionAnswer

/** The conversations of a signed-in user. Each request names the file of one. */
export const conversationsApi = {
  list: get(`${AGENT}/list`).takes<InProject & { includeLatest?: true }>().gives<ConversationListReply>(),
  get: get(`${AGENT}/get`).takes<Conversation>().gives<AgentReply<ConversationView>>(),
  history: get(`${AGENT}/history`)
    .takes<Conversation & { before: string }>()
    .gives<AgentReply<HistoryPage>>(),
  /** A stream: the view once, then patches. */
  observe: get(`${AGENT}/observe`).takes<{ sessionFile: string; observerId: string }>().gives(),
  /** What has become of an input. */
  receipt: get(`${AGENT}/native/input`).takes<NamedInput>().gives<AgentReply<JsonRecord>>(),

  create: post(`${AGENT}/create`).takes<InProject>().gives<AgentReply<ConversationView>>(),
  submit: post(`${AGENT}/submit`).takes<InProject & AgentSubmitRequest>().gives<AgentReply<JsonRecord>>(),
  updateInput: post(`${AGENT}/native/input`)
    .takes<NamedInput & { action: 'steer' | 'withdraw' }>()
    .gives<AgentReply<InputUpdate>>(),
  stop: post(`${AGENT}/native/stop`).takes<Conversation>().gives<AgentReply<{ stopped?: boolean }>>(),
  answer: post(`${AGENT}/native/answer`).takes<Answer>().gives<AgentReply<JsonRecord>>(),
  fork: post(`${AGENT}/fork`)
    .takes<Conversation & { entryId: string }>()
    .gives<AgentReply<{ file?: string }>>(),
  rename: patch(`${AGENT}/rename`)
    .takes<Conversation & { name: string }>()
    .gives<AgentReply<{ name: string }>>(),
  remove: remove(`${AGENT}/delete`).takes<Conversation>().gives<AgentReply<RemovedConversations>>(),
  /** One message and all after it, or those that are named. */
  removeMessage: remove(`${AGENT}/message`)
    .takes<Conversation & { replyTo?: string; entryIds?: string[] }>()
    .gives<AgentReply<ConversationView>>(),
}

/** Conversations that are only files have these of their own. */
export const fileConversationsApi = {
  stop: post(`${AGENT}/stop`).takes<Conversation>().gives<AgentReply<{ stopped?: boolean }>>(),
  answer: post(`${AGENT}/answer`).takes<Answer>().gives<AgentReply<JsonRecord>>(),
}

/** One turn of a model for a node, which streams in the answer to its request. */
export const nodeTurnApi = {
  begin: post(AGENT).takes<NodeTurnRequest>().gives(),
  /** What one of the node's tools has given. */
  toolResult: post(`${AGENT}/canvasResult`)
    .takes<{ callId: string } & CanvasCallOutcome>()
    .gives<{ ok: true }>(),
}

type OnLine = { connectionId: string; viewId: string }
type Report = OnLine & { revision: number; state?: CanvasPageState }

/** The line on which agents have the page do things. */
export const pageLineApi = {
  /** A stream of calls. */
  listen: get(`${AGENT}/control/events`).takes<OnLine & { project: string }>().gives(),
  state: post(`${AGENT}/control/state`).takes<Report>().gives<{ ok: true }>(),
  result: post(`${AGENT}/control/result`).takes<Report & { callId: string }>().gives<{ ok: true }>(),
}

/** What can be mentioned to an agent, from the project's files. The answer's form depends on the operation. */
export const mentionsApi = {
  ask: get(`${AGENT}/mentionSource`)
    .takes<InProject & { operation: string; [parameter: string]: unknown }>()
    .gives<{ data: unknown }>(),
}
