/*
 * Opens the store of one scope, wires it to the app and closes it again. Control goes from the
 * store to the index, then to the session files, the missing defaults and the leftovers of the
 * last run; the archive comes last. That order matters: the defaults and the recovery both read
 * the index, and callbacks given to the store read `runtime`, which is set only once the index
 * exists. A failure after the store has opened closes it before the error is passed on.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ConversationId, Report } from '@earendil-works/pi-durable'
import { createAgentArchive } from '#agent-core/archive/agent-archive'
import { createAgentExtension } from '#agent-core/durable/agent-extension'
import { GENERATION_TASK, now } from '#agent-core/durable/documents'
import { DurableAgentRuntime } from '#agent-core/durable/durable-runtime'
import { background } from '#agent-core/durable/reading'
import type { Scope } from '#agent-core/durable/runtime-options'
import { markStop, pauseInputs } from '#agent-core/durable/stopping'
import { createObservers } from '#agent-core/view/observers'
import { failure, messageOf } from '#contracts/errors'
import { createQueues } from '#contracts/in-turn'
import { isDamagedDatabase, setDatabaseAside } from '#runtime-core/damaged-database'
import { withWorkspaceProject } from '#runtime-core/http/request-project'
import { LOCAL_USER } from '#runtime-core/local-user'
import { withReplyLanguage } from '#runtime-core/reply-language'
import { failuresOf, throwFailures } from '#runtime-core/settle'
import { runWithLocale } from '#runtime-core/translation'
import { type IndexEntry, openConversationIndex } from './conversation-index.ts'
import type { DurableAgentOptions } from './durable-options.ts'
import { resolveChildConversations } from './find-conversation.ts'
import { createScopeModels } from './scope-models.ts'
import type { ScopeName, ScopeRuntime } from './scope-runtime.ts'
import { executeTool, toolCatalog } from './scope-tools.ts'

export type ScopeGuards = {
  /** Fails once the scope's account has gone, or its project is going. */
  assertCurrent(): void
  /** What was opened couldn't be closed again. */
  onCloseFailure(error: unknown): void
}

/** Opens a scope's store. In the place of a damaged one comes a new one, which takes the conversations' copies in their project. */
export async function openScope(options: DurableAgentOptions, name: ScopeName, guards: ScopeGuards) {
  try {
    return await openStore(options, name, guards)
  } catch (error) {
    // Only damage leads to a second attempt, and only to one: an error from opening the new store
    // goes to the caller.
    if (!isDamagedDatabase(error)) throw error
    await setDatabaseAside(join(options.directory, `${name.key}.sqlite`))
    return openStore(options, name, guards)
  }
}

/** Wires a store to the app, and stops whatever its last run left unfinished. */
async function openStore(options: DurableAgentOptions, name: ScopeName, guards: ScopeGuards) {
  const { key, project } = name
  const { directory, conversationFiles } = options

  // tools and hooks inherit the async context of whichever request woke the scheduler: this is their own
  const scope: Scope = async (work, metadata) => {
    // Checked on both sides of the wait, since the account may change or the project begin to
    // close while `assertProject` is pending.
    guards.assertCurrent()
    await options.assertProject(project)
    guards.assertCurrent()
    return withWorkspaceProject(project, () =>
      runWithLocale(metadata?.locale || 'zh-CN', () => options.executionScope(work, metadata)),
    )
  }
  const models = createScopeModels(options, scope)
  const host: DurableAgentRuntime = await DurableAgentRuntime.open(
    {
      path: join(directory, `${key}.sqlite`),
      models: models.runtime,
      catalog: () => toolCatalog(options),
      scope,
      // `runtime` is looked up when a tool is called, not while this object is built; a call
      // before its assignment below would get undefined.
      executeTool: (tool, args, place) => executeTool(options, runtime, { name: tool, args }, place),
      instructions: async (metadata, tools) => withReplyLanguage(await options.instructions(metadata, tools)),
      withPictures: options.withPictures,
      // `host` is named in its own initialiser, which works only for a callback that runs after
      // `open` has resolved.
      prepareConversation: (metadata, id) => models.bind(host, id, metadata),
      resolveChildren: (id, files, { abortSignal }) =>
        resolveChildConversations(runtime, id, files, abortSignal),
      async delegation(task, parent, parentTools) {
        const offered = [...options.canvasTools, ...(await options.createTools({}))]
        return options.delegation(task, parent, {
          parent: parentTools,
          available: offered.map(tool => tool.name),
        })
      },
      onReport,
    },
    createAgentExtension,
  )
  let runtime: ScopeRuntime

  try {
    // The store's file name is a hash, so removing a project's stores depends on this note to tell
    // which project a key belongs to. The mode 0o600 lets only the owner read and write it.
    await writeFile(join(directory, `${key}.scope.json`), JSON.stringify({ userId: LOCAL_USER, project }), {
      mode: 0o600,
    })
    const index = await openConversationIndex(host, conversationFiles.sessionDirectory())
    runtime = { ...name, options, host, index, models, observers: createObservers(), lock: createQueues() }
    await index.settle()
    await scope(() => fillDefaults(runtime))
    await recover(runtime)
    // The steps above wait, so the account may have gone meanwhile; failing here sends the opened
    // store through the cleanup below.
    guards.assertCurrent()
    runtime.archive = createAgentArchive(runtime)
    return runtime
  } catch (error) {
    // A close that fails as well is reported to the guards, which in scopes.ts keeps this key from
    // being opened again, and both errors are thrown together. Otherwise the first error goes on
    // unchanged.
    const closing = await failuresOf([host.close()])
    closing.forEach(guards.onCloseFailure)
    throw closing.length
      ? new AggregateError([error, ...closing], 'Agent 初始化清理未完成', { cause: error })
      : error
  }
}

export async function closeScope({ archive, host }: ScopeRuntime) {
  // One after the other, the archive while its store is still open. Failures are collected, so a
  // failed archive doesn't keep the store from being closed.
  const failures = [...(await failuresOf([archive?.close()])), ...(await failuresOf([host.close()]))]
  throwFailures(failures, 'Agent 运行时关闭未完成')
}

function onReport({ error }: Report) {
  console.warn('[agent-native]', (messageOf(error) || '运行时通知').slice(0, 300))
}

/** Conversations from before a setting existed get it now, parents before their children. */
async function fillDefaults({ host, index, options }: ScopeRuntime) {
  const done = new Set<IndexEntry>()
  async function fill(entry: IndexEntry, below: IndexEntry[]) {
    if (done.has(entry) || entry.metadata.deleted) return
    // `below` is the path from the child upwards; meeting an entry twice on it means a loop, which
    // would otherwise recurse without end.
    if (below.includes(entry)) throw failure('原对话父子关系存在循环，请保留记录并另建对话', 409)
    const parent = index.byId(entry.metadata.parentId)
    if (parent) await fill(parent, [...below, entry])
    const defaults = Object.entries(options.conversationDefaults(parent?.metadata))
    // Asks for the key, not the value: a field that was stored as null counts as set and stays.
    const missing = defaults.filter(([field]) => !(field in entry.metadata))
    if (missing.length) await host.configure(entry.id, Object.fromEntries(missing))
    done.add(entry)
  }
  for (const entry of index.all()) await fill(entry, [])
}

/** Nothing is continued, and so nothing paid again, unasked. All is marked before the scheduler may start. */
async function recover({ host, index }: ScopeRuntime) {
  const { harness } = host
  const { tasks, submissions } = await harness.inspect(background)
  const queued = submissions.filter(({ status }) => status === 'queued')
  for (const id of new Set(queued.map(({ conversationId }) => conversationId)))
    await host.commit(tx => pauseInputs(tx, id))
  for (const { record } of tasks) await harness.abortTask(record.id, background)
  for (const { id } of queued) await harness.abortSubmission(id, background)

  const stopped = new Set<ConversationId>(
    [...tasks.map(({ record }) => record), ...queued].map(work => work.conversationId),
  )
  for (const id of stopped)
    if (index.byId(id) && !index.byId(id)!.metadata.deleted) await host.configure(id, { stoppedAt: now() })
  harness.resume()
  // The wait comes after `resume`, and stops are marked only once the aborted tasks have ended.
  // Two generation tasks of one conversation lead to one mark; other kinds of task get none.
  await Promise.all(tasks.map(({ record }) => harness.waitForTask(record.id, background)))

  const turns = tasks.filter(({ record }) => record.kind === GENERATION_TASK)
  for (const id of new Set(turns.map(({ record }) => record.conversationId)))
    await host.commit(tx => markStop(tx, id))
}
