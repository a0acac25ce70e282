import { setImmediate as nextTurn } from 'node:timers/promises'
import type { CommitChange, ConversationId } from '@earendil-works/pi-durable'
import { METADATA_KIND } from '#agent-core/durable/documents'
import type { ScopeRuntime } from '#agent-core/scopes/scope-runtime'
import { messageOf } from '#contracts/errors'
import { createQueue } from '#contracts/in-turn'
import { withWorkspaceProject } from '#runtime-core/http/request-project'
import { archiveConversation } from './archive-conversation.ts'

const USUAL_DELAY_MS = 300

/** Keeps a readable copy of every conversation of a scope in its project, shortly after each has come to rest. */
export function createAgentArchive(runtime: ScopeRuntime) {
  const { host, index, project } = runtime
  const marked = new Set<ConversationId>()
  const inTurn = createQueue()
  let delay = USUAL_DELAY_MS
  let timer: NodeJS.Timeout | undefined
  let closed = false

  function mark(ids: ConversationId[]) {
    for (const id of ids) marked.add(id)
    if (marked.size && !closed) timer ??= setTimeout(runScheduled, delay).unref()
  }

  function runScheduled() {
    timer = undefined
    flush().catch(error => console.warn('[agent-archive]', messageOf(error).slice(0, 200)))
  }

  const flush = () => inTurn(() => withWorkspaceProject(project, run))

  /** Each conversation once; one that is marked again meanwhile waits for the next run. */
  async function run() {
    const handled = new Set<ConversationId>()
    const failures = []
    for (const id of marked) {
      if (handled.has(id)) continue
      handled.add(id)
      marked.delete(id)
      // its parent's file lists it
      const parentId = index.byId(id)?.metadata.parentId
      if (parentId) marked.add(parentId)
      try {
        if (await archiveConversation(runtime, id)) marked.add(id)
      } catch (error) {
        marked.add(id)
        failures.push(error)
      }
      await nextTurn() // both databases answer without leaving the event loop
    }
    delay = failures.length ? Math.min(Math.max(delay * 2, 5000), 60_000) : USUAL_DELAY_MS
    mark([])
    if (failures.length) throw failures[0]
  }

  const commits = host.harness.observeCommits({
    advance: ({ changes }) => mark(changes.flatMap(movedBy)),
    end() {},
  })
  mark(index.all().map(({ id }) => id))

  return {
    flush,
    async close() {
      closed = true
      clearTimeout(timer)
      commits.detach()
      await flush().catch(error =>
        console.warn('[agent-archive] 退出时保留待备份记录', messageOf(error).slice(0, 200)),
      )
    },
  }
}

function movedBy(change: CommitChange): ConversationId | [] {
  if (change.type === 'entry') return change.value.conversationId
  if (change.type === 'task')
    return change.value.state.status === 'terminal' ? change.value.conversationId : []
  if (change.type !== 'document') return []
  // the inbox too: taking back the last waiting input brings a conversation to rest
  return ([METADATA_KIND, 'pi.live', 'pi.inbox'].includes(change.record.kind) && change.conversationId) || []
}
