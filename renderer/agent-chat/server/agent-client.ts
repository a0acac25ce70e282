/*
 * Gathers the requests about agent conversations in one object, bound to a directory and to the
 * scope in which it was made. Ordinary calls share a helper that adds the directory, a time limit
 * and the words for a failure, and a second helper that hands on just the data of the reply.
 * Observing goes its own way, since its caller needs the raw body to read from. Stopping and
 * answering exist in two APIs, and whether the conversation or question is durable decides which
 * one is asked.
 */
import type { AgentReply, AgentSubmitRequest } from '#contracts/agent/conversation-requests'
import type { QuestionAnswer } from '#contracts/agent/question'
import { addressOf } from '#contracts/api/address'
import { conversationsApi, fileConversationsApi } from '#contracts/api/agent'
import type { Endpoint } from '#contracts/api/endpoint'
import { failure, statusOf } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { workspaceRequestHeaders } from '#contracts/workspace/workspace-request'
import { ask as askServer, fetchStream } from '#renderer/requests'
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

/**
 * In milliseconds, so 15 seconds for a request that isn't marked patient.
 */
const TIME_LIMIT = 15_000

/** The conversations of the account and project that are open when it is made. */
export function createAgentClient(directory: string) {
  const work = workInScope()

  // The caller's signal and the time limit are joined, and whichever aborts first ends the
  // request. An absent one is an empty list that flat() removes; with neither, the joined signal
  // never aborts.
  const reply = <Input extends object, Reply>(
    endpoint: Endpoint<Input & { directory: string }, Reply>,
    input: Input,
    { failed, signal, patient }: Call,
  ) =>
    askServer(
      endpoint,
      { directory, ...input },
      {
        work,
        signal: AbortSignal.any([signal ?? [], patient ? [] : AbortSignal.timeout(TIME_LIMIT)].flat()),
        failed: () => ({ id: failed, values: {} }),
      },
    )

  const ask = async <Input extends object, Data>(
    endpoint: Endpoint<Input & { directory: string }, AgentReply<Data>>,
    input: Input,
    call: Call,
  ) => (await reply(endpoint, input, call)).data

  return {
    directory,
    // Unlike its neighbours this gives the whole reply and not just its data. The flag is left out
    // altogether when the latest conversation isn't wanted.
    list: (latest: boolean, signal: AbortSignal) =>
      reply(conversationsApi.list, latest ? { includeLatest: true } : {}, {
        failed: '读取历史对话失败',
        signal,
      }),
    create: (call: Call) => ask(conversationsApi.create, {}, call),
    get: (sessionFile: string, failed = '读取对话失败') =>
      ask(conversationsApi.get, { sessionFile }, { failed }),
    rename: (sessionFile: string, name: string) =>
      ask(conversationsApi.rename, { sessionFile, name }, { failed: '重命名对话失败' }),
    remove: (sessionFile: string) =>
      ask(conversationsApi.remove, { sessionFile }, { failed: '删除对话失败' }),
    history: (sessionFile: string, before: string) =>
      ask(conversationsApi.history, { sessionFile, before }, { failed: '读取历史失败', patient: true }),
    fork: (sessionFile: string, entryId: string) =>
      ask(conversationsApi.fork, { sessionFile, entryId }, { failed: '无法新开聊天' }),
    removeMessage: (sessionFile: string, which: { replyTo: string } | { entryIds: string[] }) =>
      ask(conversationsApi.removeMessage, { sessionFile, ...which }, { failed: '删除消息失败' }),
    // The caller has to know already which kind of conversation it is; requestStop reads that from
    // the view's nativeId.
    stop: (sessionFile: string, durable: boolean) =>
      ask(
        (durable ? conversationsApi : fileConversationsApi).stop,
        { sessionFile },
        { failed: '停止未完成，请重试' },
      ),
    submit: (request: AgentSubmitRequest, signal: AbortSignal) =>
      ask(conversationsApi.submit, request, { failed: '发送失败', signal, patient: true }),
    receipt: (sessionFile: string, name: Partial<InputName>, signal: AbortSignal) =>
      ask(conversationsApi.receipt, { sessionFile, ...name }, { failed: UNREAD_RECEIPT, signal }),
    updateInput: (sessionFile: string, name: InputName, action: 'steer' | 'withdraw') =>
      ask(
        conversationsApi.updateInput,
        { sessionFile, ...name, action },
        { failed: '补充消息操作未完成', patient: true },
      ),
    // The id alone tells which API holds the question, so a caller needs no flag here. It is
    // patient, so no time limit cuts off an answer on its way.
    answer: (callId: string, answer: QuestionAnswer) =>
      ask(
        (isDurableQuestion(callId) ? conversationsApi : fileConversationsApi).answer,
        { callId, ...answer },
        { failed: '提交回答失败', patient: true },
      ),

    /** Resolves once the server knows the observer, with the lines that it is going to send. */
    async observe(sessionFile: string, observerId: string, signal: AbortSignal) {
      // The headers are built without being told this client's scope, so the scope is asserted
      // before them.
      assertWorkspaceScope(work.scope)
      const headers = workspaceRequestHeaders()
      const address = addressOf(conversationsApi.observe, { sessionFile, observerId })
      const response = await work.step(fetchStream(address, { headers, signal }))
      // The status travels with the failure, because useObserveStream gives up on a 401 but
      // connects again after other errors.
      if (!response.ok || !response.body)
        throw failure(msg`读取任务失败（${response.status}）`, response.status)
      return response.body
    },
  }
}

/**
 * Declared below its use, which works because receipt reads it only when it is called.
 */
export const UNREAD_RECEIPT = '消息状态读取失败，原消息已保留，可重试'

/**
 * The prefix is the whole test: 'q:7' is durable, '7' and an empty id are not.
 */
export const isDurableQuestion = (callId: string) => callId.startsWith('q:')

/** What to keep beside something that couldn't be sent; a message key. A broken connection has no words of its own. */
export function reasonOf(error: unknown, fallback: string) {
  // An expired sign-in gets fixed words. Otherwise the error's own message counts only if it
  // carries a status, so a plain network error, or a failure with an empty message, yields the
  // fallback.
  if (statusOf(error) === 401) return '请先登录'
  return (statusOf(error) && (error as Error).message) || fallback
}
