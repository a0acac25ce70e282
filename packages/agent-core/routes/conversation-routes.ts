/*
 * Serves the conversation endpoints: the list, a single view, older history, a live watch, and the
 * changes made to a conversation. Reads of one conversation take its file from the query, while
 * most changes go through `about`, which reads the body, finds the index entry and hands both to
 * the work. Those wrapped in `locked` also wait their turn under the conversation's file. Handlers
 * share the scope's runtime, with its host, index and observers, and hand back either a body for
 * the caller to write or a boolean saying whether the response is taken care of.
 */
import type { TaskId } from '@earendil-works/pi-durable'
import { type AgentCall, MESSAGE_BYTES, reply, textIn } from '#agent-core/agent-call'
import { takeUpContinuation } from '#agent-core/archive/continued-conversation'
import { workingStatus } from '#agent-core/durable/activity'
import { inputReceipt, updateInput } from '#agent-core/durable/inputs'
import { answerQuestion } from '#agent-core/durable/questions'
import { lineage, removeConversation, stopConversation } from '#agent-core/durable/stopping'
import type { IndexEntry } from '#agent-core/scopes/conversation-index'
import { findConversation, findOrImportConversation } from '#agent-core/scopes/find-conversation'
import type { ScopeRuntime } from '#agent-core/scopes/scope-runtime'
import { newestFirst } from '#agent-core/single-file/conversation-files'
import { conversationView, pageOf } from '#agent-core/view/conversation-view'
import { observeConversation } from '#agent-core/view/observe'
import { ENGINE } from '#agent-core/view/project-view'
import {
  agentConversationPath,
  isUuidShaped,
  NEW_CONVERSATION_NAME,
  parseQuestionCallId,
  positiveId,
} from '#contracts/agent/conversation-ids'
import type { AgentConversationSummary } from '#contracts/agent/conversation-requests'
import type { ConversationView } from '#contracts/agent/conversation-view'
import { readQuestionAnswer } from '#contracts/agent/question'
import { conversationsApi } from '#contracts/api/agent'
import { byRoute } from '#contracts/api/endpoint'
import { failure, messageOf } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { editHistory } from './edit-history.ts'
import { forkConversation } from './fork.ts'
import { submit } from './submit.ts'

/** `assertScope` fails when the request's account or project is no longer the page's. */
export type DurableCall = AgentCall & { runtime: ScopeRuntime; assertScope(): Promise<void> }

/** Answers with a JSON body, with true when it has written the response itself, or with false to decline. */
export type DurableRoute = (call: DurableCall) => Promise<object | boolean>

/**
 * Keyed by the names in `conversationsApi`, so an endpoint added there without a handler here
 * fails to type-check.
 */
const routes: Record<keyof typeof conversationsApi, DurableRoute> = {
  async list({ runtime, url }) {
    const { index, options } = runtime
    // Keyed by main conversation, so a row shows as busy even when only one of its sub-agents is
    // at work.
    const working = await workingConversations(runtime)
    // Sub-agents and deleted conversations get no row. A row is blank only while it has the
    // default name and was not updated after its creation; a missing `updatedAt` counts as not
    // updated.
    const durable = index
      .all()
      .filter(({ metadata }) => !metadata.parentFile && !metadata.deleted)
      .map(({ id, metadata: { file, name, createdAt = '', updatedAt } }) => ({
        file,
        name,
        modified: updatedAt ?? createdAt,
        messageCount: 0,
        blank: name === NEW_CONVERSATION_NAME && (updatedAt ?? createdAt) === createdAt,
        status: working.get(id),
      }))
    // The predicate tells the file store which files the index already holds. Both kinds of row
    // are then ordered together, which the search for the latest one relies on.
    const rows = newestFirst([
      ...(await options.conversationFiles.list(file => !!index.byFile(file))),
      ...durable,
    ])
    // Takes the first row that is not blank, so a conversation just created and never used is not
    // the one reopened. If all are blank, `session` is null, as when the latest was not asked for.
    const latest =
      url.searchParams.get('includeLatest') === '1' ? rows.find(({ blank }) => !blank) : undefined
    return { ...reply(rows), session: latest ? await viewOf(runtime, latest.file) : null, engine: ENGINE }
  },

  get: async ({ runtime, url }) => reply(await viewOf(runtime, fileIn(url))),

  async history({ runtime, url }) {
    // The unpaged view is needed because `before` may name a message older than the newest page
    // holds.
    const { messages, historyRevision } = await viewOf(runtime, fileIn(url), { paged: false })
    // Index 0 is a valid find; only -1, for a message since removed or a missing `before`, is
    // refused with 409.
    const end = messages.findIndex(({ id }) => id === url.searchParams.get('before'))
    if (end < 0) throw failure('这段历史已变动，请重新打开对话后查看', 409)
    return reply({ ...pageOf(messages, end), historyRevision })
  },

  async observe({ runtime, url, response, signal }) {
    const entry = await findOrImportConversation(runtime, fileIn(url))
    // with a full disk, say, it opens as it was
    await takeUpContinuation(runtime, entry).catch(error => console.warn('[agent-archive]', messageOf(error)))
    // The page may have left during the steps above. Returning true ends the request without
    // registering an observer for it.
    if (signal.aborted) return true
    const { id } = entry
    // `using` drops the observer whenever this block is left, also by an error, so it counts as
    // watching exactly as long as the await below lasts. A submit checks its `observerId` against
    // these same observers.
    using _observer = runtime.observers.add(id, url.searchParams.get('observerId') ?? '', signal)
    // A function rather than a value, so that each call compares the account signed in at that
    // moment with the one this runtime belongs to.
    const isCurrent = () => runtime.options.identity() === runtime.account
    await observeConversation(runtime, id, { response, signal, isCurrent })
    return true
  },

  async receipt({ runtime, url }) {
    const name = readInputName(Object.fromEntries(url.searchParams))
    const file = fileIn(url)
    const entry = findConversation(runtime, file)
    // Nothing is imported for a receipt: a conversation the index does not know gives 404.
    if (!entry) throw failure('对话不存在', 404)
    const { inputId, submissionId } = name
    const receipt = await inputReceipt(runtime.host, entry.id, name)
    // Echoes the one name the receipt was looked up by: the `submissionId` if there is one,
    // otherwise the `inputId`.
    return reply({ file, ...(submissionId ? { submissionId } : { inputId }), ...receipt })
  },

  async create({ runtime, body }) {
    const { host, index, options } = runtime
    // The body is read but its content is not used; the new conversation starts from the default
    // metadata.
    await body()
    const { id } = await host.scope(() => host.create({ metadata: options.conversationDefaults() }))
    await index.settle()
    return reply(await conversationView(runtime, id))
  },

  async submit(call) {
    const body = await call.body(MESSAGE_BYTES)
    // Not wrapped in `locked`, since `submit` takes the lock itself. A body without a file is
    // refused there, where `about` would decline it.
    return reply(await submit(call.runtime, call, body, namedFile(body)))
  },

  updateInput: locked(({ runtime }, { id }, body) =>
    updateInput(runtime.host, id, readInputName(body), body.action),
  ),

  stop: locked(async ({ runtime }, { id }) => {
    await stopConversation(runtime.host, id)
    return { stopped: true }
  }),

  answer: about(({ runtime: { host }, assertScope }, { id, metadata }, body) => {
    // The call id carries the conversation's own id, so an answer for conversation 12 sent with
    // the file of conversation 15 gets 403. An id that does not parse ends the same way. Answering
    // does not wait for the conversation's lock.
    const asked = parseQuestionCallId(body.callId)
    if (asked?.conversationId !== id) throw failure('提问不属于当前对话', 403)
    return host.scope(async () => {
      // Checked once more right before the answer is given, since the scope can change during the
      // awaits before it.
      await assertScope()
      return answerQuestion(
        host,
        { conversationId: id, taskId: asked.taskId as TaskId },
        readQuestionAnswer(body),
      )
    }, metadata)
  }),

  fork: locked(async ({ runtime }, entry, body) => ({
    file: await forkConversation(runtime, entry, textIn(body.entryId)),
  })),

  rename: about(async ({ runtime }, { id }, body) => {
    // Cut before the check for emptiness: a name of 100 characters is stored as its first 80.
    const name = textIn(body.name).slice(0, 80)
    if (!name) throw failure('名称不能为空')
    await runtime.host.configure(id, { name })
    return { name }
  }),

  remove: locked(async ({ runtime }, { id, metadata }) => {
    // One removal can take several conversations. Each is reported to the options in turn, and an
    // error there ends the loop before the archive is flushed.
    const removed = await removeConversation(runtime.host, id)
    for (const gone of removed) await runtime.options.conversationRemoved(gone)
    await runtime.archive?.flush()
    const files = removed.map(({ file }) => file)
    return { file: metadata.file, files, removed: files.length }
  }),

  removeMessage: locked(async ({ runtime }, { id }, { entryIds, replyTo }) => {
    // Takes a list of messages, or one `replyTo`. It is `replyTo` that makes the edit a cut,
    // taking all that came after as well.
    const messageIds = (Array.isArray(entryIds) ? entryIds : [replyTo]).map(textIn)
    // An empty list changes nothing and just answers the present view. The request id is new for
    // each call, so a repeated request counts as another edit.
    if (messageIds.length)
      await editHistory(runtime, id, { messageIds, cut: Boolean(replyTo), requestId: crypto.randomUUID() })
    return conversationView(runtime, id)
  }),
}

export const conversationRoutes = byRoute(conversationsApi, name => routes[name])

/** The main conversations that work or wait for an answer, themselves or in a sub-agent. */
async function workingConversations({ host, index }: ScopeRuntime) {
  const found = new Map<number, AgentConversationSummary['status']>()
  for (const entry of index.all()) {
    const { deleted, status = '' } = entry.metadata
    // The recorded status only picks the candidates; the live state read next decides what is
    // shown.
    if (deleted || !['queued', 'running', 'inputRequired'].includes(status)) continue
    const now = workingStatus(await host.live(entry.id)) as AgentConversationSummary['status']
    // The last of the lineage is taken as the main conversation, under which its sub-agents'
    // states are gathered.
    const root = (await lineage(host, entry.id)).at(-1)!
    // Waiting for an answer outranks the other states whatever the order: with one sub-agent
    // running and another at `inputRequired`, the main conversation shows `inputRequired`.
    if (now && found.get(root) !== 'inputRequired') found.set(root, now)
  }
  return found
}

type ConversationWork = (call: DurableCall, entry: IndexEntry, body: JsonRecord) => Promise<unknown>

/** A route whose body names a conversation, by its file or by one of its questions. */
function about(work: ConversationWork): DurableRoute {
  return async call => {
    const { runtime } = call
    const body = await call.body(MESSAGE_BYTES)
    await call.assertScope()
    // The file named in the body wins; otherwise the conversation is found through its question's
    // call id. With neither, the route declines.
    const file =
      namedFile(body) || runtime.index.byId(parseQuestionCallId(body.callId)?.conversationId)?.metadata.file
    if (!file) return false
    const entry = await findOrImportConversation(runtime, file)
    // Finding or importing can take a while, so the scope is checked again before the work begins.
    await call.assertScope()
    return reply(await work(call, entry, body))
  }
}

/** Work on a conversation, one at a time for each. */
function locked(work: ConversationWork) {
  // The lock goes by file, as in `submit`, so a new message and an edit of the same conversation
  // cannot overlap. The entry is looked up before the wait, not after it.
  return about((call, entry, body) => call.runtime.lock(entry.metadata.file, () => work(call, entry, body)))
}

const fileIn = (url: URL) => agentConversationPath(url.searchParams.get('sessionFile'))
const namedFile = ({ sessionFile }: JsonRecord) => (sessionFile ? agentConversationPath(sessionFile) : '')

function readInputName({ inputId, submissionId }: JsonRecord) {
  // A `submissionId` takes precedence, and the `inputId` beside it is then not checked for its
  // shape.
  if (submissionId !== undefined) return { inputId: textIn(inputId), submissionId: positiveId(submissionId) }
  if (!isUuidShaped(inputId)) throw failure('消息编号无效')
  return { inputId }
}

/** Looking imports nothing: a conversation that is only a file is shown from there. */
async function viewOf(runtime: ScopeRuntime, file: string, { paged = true } = {}): Promise<ConversationView> {
  const entry = findConversation(runtime, file)
  if (entry) return conversationView(runtime, entry.id, { paged })
  const view = await runtime.options.conversationFiles.get(file)
  // `messageCount` counts the whole conversation while `messages` holds one page. Unpaged, this is
  // false, and spreading it below adds nothing.
  const page = paged && { ...pageOf(view.messages), messageCount: view.messages.length }
  return { ...view, ...page, engine: ENGINE, historyRevision: 0 }
}
