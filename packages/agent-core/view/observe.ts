/*
 * Keeps a reader's copy of a conversation up to date over one long response, with a snapshot first
 * and then patches against the view sent last. Two sources wake the loop: the conversation's own
 * watch, and the commits that `createViews` counts for tasks, metadata and children. Both resolve
 * the shared `changed` promise, after which the loop makes a view from `current` and sends the
 * difference.
 */
import type { ServerResponse } from 'node:http'
import { withAbortSignal } from '@earendil-works/chord/context'
import { diffRevisions } from '@earendil-works/chord/delta'
import type { CommitChange, ConversationId, ConversationView, EntryRecord } from '@earendil-works/pi-durable'
import { readAgentActivity } from '#agent-core/durable/activity'
import { CHILD_JOB_TASK, GENERATION_TASK, METADATA_KIND } from '#agent-core/durable/documents'
import { background, inputsIn, openQuestion, readEntries } from '#agent-core/durable/reading'
import { openLineStream } from '#agent-core/line-stream'
import {
  type AgentConversationView,
  type ConversationObserveEvent,
  HISTORY_PAGE_SIZE,
} from '#contracts/agent/conversation-view'
import { type ConversationStore, listSubAgents, SMALLEST_WINDOW } from './conversation-view.ts'
import { type LiveDocuments, projectAgentView } from './project-view.ts'

/** `isCurrent` turns false with a change of account: nothing more is told from then on. */
export type Observation = { response: ServerResponse; signal: AbortSignal; isCurrent(): boolean }

/** Sends a conversation whole, then every change as a patch, until the reader leaves or the store closes. */
export async function observeConversation(
  store: ConversationStore,
  id: ConversationId,
  { response, signal, isCurrent }: Observation,
) {
  using stream = openLineStream<ConversationObserveEvent>(response)
  // Disposal runs backwards, also after an error: the watch stops, the commits are detached, and
  // then the stream is disposed of.
  await using cleanUp = new AsyncDisposableStack()
  let changed = Promise.withResolvers<void>()
  let closed = false

  const conversation = await store.host.conversation(id)
  // A closure, because the loop puts a new promise into `changed` each round; a bound `resolve`
  // would keep waking the first.
  const views = await createViews(store, id, () => changed.resolve())
  cleanUp.defer(views.detach)
  const watch = await conversation.watch(withAbortSignal(signal, background), SMALLEST_WINDOW)
  cleanUp.defer(async () => void (await watch.stop()))
  let current = watch.value
  watch.start(async call => {
    if (call.kind === 'value') current = call.value
    changed.resolve()
  })
  // Without this wake-up a loop waiting for a change would not notice the end.
  void watch.closed.then(() => {
    closed = true
    changed.resolve()
  })

  // whatever happens while a line is made or sent folds into one further line
  let sent: AgentConversationView | undefined
  try {
    while (!closed && isCurrent()) {
      // Renewed before the view is made: a change that comes meanwhile resolves this promise, and
      // the wait below returns at once. Renewed later, that change would be missed.
      changed = Promise.withResolvers()
      const view = await views.of(current)
      // Asked again because the account may have changed while the view was being made.
      if (!isCurrent()) break
      // Undefined in the first round, which calls for a snapshot. An empty list means that nothing
      // visible changed, and no line is sent.
      const ops = sent && diffRevisions(sent as never, view as never)
      if (!ops) stream.send({ type: 'snapshot', conversation: view })
      else if (ops.length) stream.send({ type: 'patch', ops })
      sent = view
      await stream.drained(signal)
      await changed.promise
    }
  } catch (error) {
    // the stream ends either way, and the page begins again with a snapshot
    if (!closed && !signal.aborted) console.warn('[agent-native] A conversation could not be shown:', error)
  }
}

/** Makes one view after another, reading again only what has changed in between. */
async function createViews(store: ConversationStore, id: ConversationId, onChange: () => void) {
  const { host, index } = store
  const conversation = await host.conversation(id)
  // Kept between views and only appended to, so the log is not read from its start again.
  const entries: EntryRecord[] = []
  const cache = {}
  // These count changes and hold none of their content. They go into the keys of `remembered`,
  // where a raised number forces a new reading.
  const changes = { own: 0, children: 0 }
  const subAgents = remembered<AgentConversationView['subAgents']>()
  const lastFailure = remembered<AgentConversationView['lastFailure']>()

  function count(change: CommitChange) {
    const isMetadata = change.type === 'document' && change.record.kind === METADATA_KIND
    // The conversation concerned, or a falsy value for changes that are neither a task nor
    // metadata; those are ignored.
    const whose = change.type === 'task' ? change.value.conversationId : isMetadata && change.conversationId
    if (!whose) return
    if (whose === id) {
      // Own tasks of other kinds don't count here; the id of the current run is part of `doing`
      // below.
      if (change.type === 'task' && ![GENERATION_TASK, CHILD_JOB_TASK].includes(change.value.kind)) return
      changes.own++
    } else if (index.byId(whose)?.metadata.parentId === id) changes.children++
    else return
    onChange()
  }
  const commits = host.harness.observeCommits({ advance: batch => batch.changes.forEach(count), end() {} })

  return {
    detach: () => commits.detach(),
    async of({ entries: window, docs }: ConversationView): Promise<AgentConversationView> {
      // Taken before anything is awaited: a commit that arrives during the reading raises the
      // counter past this key, so the next view reads again.
      const { own, children } = changes
      const last = window.at(-1)?.id
      const after = entries.at(-1)?.id ?? 0
      // With entry 7 held and 9 the newest, only what follows 7 is asked for. An empty window asks
      // for nothing.
      if (last && last > after)
        for (const entry of await readEntries(conversation, { after, last })) entries.push(entry)
      const metadata = await host.metadata(id)
      const { 'pi.live': live, 'pi.inbox': inbox } = docs as LiveDocuments
      // While all of these stay the same, the last failure is not read again.
      const doing = [
        own,
        live?.run?.taskId,
        openQuestion(live)?.status,
        metadata.jobTaskId,
        metadata.historyTaskId,
        inputsIn(inbox).length,
      ]
      return {
        ...projectAgentView({ ...metadata, nativeId: id }, entries, docs, {
          limit: HISTORY_PAGE_SIZE,
          cache,
        }),
        lastFailure: await lastFailure(
          doing,
          async () => (await readAgentActivity(host, id, metadata, live)).failure,
        ),
        subAgents: await subAgents([children, metadata.stoppedAt], () => listSubAgents(store, id)),
      }
    },
  }
}

/** The last answer, for as long as what it depends on stays the same. */
function remembered<Value>() {
  let known: { key: string; value: Value } | undefined
  return async (dependsOn: unknown[], read: () => Promise<Value>) => {
    // Compared as text, since the array is a new one each time and would never be identical.
    const key = JSON.stringify(dependsOn)
    // If `read` throws, the old key stays, and the next call with the new one tries again.
    if (known?.key !== key) known = { key, value: await read() }
    return known.value
  }
}
