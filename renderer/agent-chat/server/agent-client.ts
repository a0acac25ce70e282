import type {
  AgentSubmitRequest,
  ConversationListReply,
  InputUpdate,
  RemovedConversations,
} from '#contracts/agent/conversation-requests'
import type { ConversationView, HistoryPage } from '#contracts/agent/conversation-view'
import type { QuestionAnswer } from '#contracts/agent/question'
import { failure, statusOf } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { recordOf, type JsonRecord } from '#contracts/json'
import { workspaceRequestHeaders } from '#contracts/workspace/workspace-request'
import { fetchStream, requestJson } from '#renderer/requests'
import { assertWorkspaceScope, workInScope } from '#renderer/scope'

export type AgentClient = ReturnType<typeof createAgentClient>

/** An input by the server's number where that is known, else by the page's id. */
export type InputName = { inputId: string; submissionId?: number }

type Call = {
  /** What to say of a failure for which the server has no words. */
  failed: string
  signal?: AbortSignal
  /** For what may rightly take longer than any limit. */
  patient?: boolean
}

const TIME_LIMIT = 15_000

/** The routes of conversations, for the account and project that are open when it is made. */
export function createAgentClient(directory: string) {
  const work = workInScope()
  const address = (route: string, query: JsonRecord) =>
    `/api/agent/${route}?${new URLSearchParams(query as Record<string, string>)}`

  async function reply(method: string, route: string, fields: JsonRecord, { failed, signal, patient }: Call) {
    const sent = { directory, ...fields }
    const answer = await requestJson(method === 'GET' ? address(route, sent) : `/api/agent/${route}`, {
      method,
      work,
      body: method === 'GET' ? undefined : JSON.stringify(sent),
      signal: AbortSignal.any([signal, !patient && AbortSignal.timeout(TIME_LIMIT)].filter(each => !!each)),
      failed: () => ({ id: failed, values: {} }),
    })
    if (answer.code !== 200) throw failure(String(answer.message || failed), Number(answer.code) || 502)
    return answer
  }

  async function ask<Data = JsonRecord>(...request: Parameters<typeof reply>) {
    const { data } = await reply(...request)
    return recordOf(data) as Data
  }

  return {
    directory,
    list: (latest: boolean, signal: AbortSignal) =>
      reply('GET', 'list', latest ? { includeLatest: 1 } : {}, {
        failed: '读取历史对话失败',
        signal,
      }) as Promise<ConversationListReply>,
    create: (call: Call) => ask<ConversationView>('POST', 'create', {}, call),
    get: (sessionFile: string, failed = '读取对话失败') =>
      ask<ConversationView>('GET', 'get', { sessionFile }, { failed }),
    rename: (sessionFile: string, name: string) =>
      ask<{ name: string }>('PATCH', 'rename', { sessionFile, name }, { failed: '重命名对话失败' }),
    remove: (sessionFile: string) =>
      ask<Partial<RemovedConversations>>('DELETE', 'delete', { sessionFile }, { failed: '删除对话失败' }),
    history: (sessionFile: string, before: string) =>
      ask<HistoryPage>('GET', 'history', { sessionFile, before }, { failed: '读取历史失败', patient: true }),
    fork: (sessionFile: string, entryId: string) =>
      ask<{ file?: string }>('POST', 'fork', { sessionFile, entryId }, { failed: '无法新开聊天' }),
    removeMessage: (sessionFile: string, which: { replyTo: string } | { entryIds: string[] }) =>
      ask<ConversationView>('DELETE', 'message', { sessionFile, ...which }, { failed: '删除消息失败' }),
    stop: (sessionFile: string, durable: boolean) =>
      ask('POST', durable ? 'native/stop' : 'stop', { sessionFile }, { failed: '停止未完成，请重试' }),
    submit: (request: AgentSubmitRequest, signal: AbortSignal) =>
      ask('POST', 'submit', request, { failed: '发送失败', signal, patient: true }),
    receipt: (sessionFile: string, name: Partial<InputName>, signal: AbortSignal) =>
      ask('GET', 'native/input', { sessionFile, ...name }, { failed: UNREAD_RECEIPT, signal }),
    updateInput: (sessionFile: string, name: InputName, action: 'steer' | 'withdraw') =>
      ask<InputUpdate>(
        'POST',
        'native/input',
        { sessionFile, ...name, action },
        { failed: '补充消息操作未完成', patient: true },
      ),
    answer: (callId: string, answer: QuestionAnswer) =>
      ask(
        'POST',
        isDurableQuestion(callId) ? 'native/answer' : 'answer',
        { callId, ...answer },
        { failed: '提交回答失败', patient: true },
      ),

    /** Resolves once the server knows the observer, with the lines that it is going to send. */
    async observe(sessionFile: string, observerId: string, signal: AbortSignal) {
      assertWorkspaceScope(work.scope)
      const headers = workspaceRequestHeaders()
      const response = await work.step(
        fetchStream(address('observe', { sessionFile, observerId }), { headers, signal }),
      )
      if (!response.ok || !response.body)
        throw failure(msg`读取任务失败（${response.status}）`, response.status)
      return response.body
    },
  }
}

export const UNREAD_RECEIPT = '消息状态读取失败，原消息已保留，可重试'

export const isDurableQuestion = (callId: string) => callId.startsWith('q:')

/** What to keep beside something that couldn't be sent; a message key. A broken connection has no words of its own. */
export function reasonOf(error: unknown, fallback: string) {
  if (statusOf(error) === 401) return '请先登录'
  return (statusOf(error) && (error as Error).message) || fallback
}
