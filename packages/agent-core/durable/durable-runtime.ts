import { chmod, mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import {
  type AgentChange,
  configure,
  type ConversationId,
  createRegistry,
  type EntryDraft,
  type Extension,
  Harness,
  InboxDoc,
  LiveDoc,
  type ToolRegistration,
  type Tx,
} from '@earendil-works/pi-durable'
import { openNodeSqliteStorage } from '@earendil-works/pi-durable/storage/sqlite/node'
import { retryPolicy } from '#agent-core/agent-settings'
import { newConversationPath } from '#contracts/agent/conversation-ids'
import { KEPT_CONTEXT_TOKENS } from '#contracts/agent/conversation-view'
import type { AgentToolDefinition } from '#contracts/agent/tool-definition'
import { failure, messageOf } from '#contracts/errors'
import { createQueue } from '#contracts/in-turn'
import { AgentMetadata, now, plain } from './documents.ts'
import { background, isBusy, newestEntryId } from './reading.ts'
import type { DurableRuntimeOptions, Scope } from './runtime-options.ts'
import { createToolPictures } from './tool-pictures.ts'

export type NewConversation = {
  metadata?: Partial<AgentMetadata>
  history?: EntryDraft[]
  /** Every tool but `report` when absent. */
  tools?: string[]
  instructions?: string
}

type Extend = (host: DurableAgentRuntime, catalog: AgentToolDefinition[]) => Extension

type MetadataPatch = Partial<AgentMetadata> | ((current: AgentMetadata) => Partial<AgentMetadata>)

/**
 * The conversations of one account and project, in one database. What is done with them stands beside this file:
 * inputs, questions, reports, stopping.
 */
export class DurableAgentRuntime {
  harness!: Harness
  extension!: Extension
  readonly options: DurableRuntimeOptions
  readonly pictures: ReturnType<typeof createToolPictures>
  readonly #extend: Extend
  readonly #registry = createRegistry()
  readonly #admission = createQueue()
  #toolsLoaded = false

  private constructor(options: DurableRuntimeOptions, extend: Extend) {
    this.options = options
    this.pictures = createToolPictures(options.path.replace(/sqlite$/, 'pictures'))
    this.#extend = extend
  }

  /** Nothing that is stored runs before `harness.resume()`, a submission or a wait. */
  static async open(options: DurableRuntimeOptions, extend: Extend) {
    const { path, models, onReport } = options
    const host = new DurableAgentRuntime(options, extend)
    const registry = host.#registry
    host.#install([])

    await mkdir(dirname(path), { recursive: true, mode: 0o700 })
    // while SQLite waits for another program's lock, nothing else in this process goes on
    const storage = await openNodeSqliteStorage(path, { busyTimeoutMs: 200 }).catch(cause => {
      throw /database is locked|SQLITE_BUSY/.test(messageOf(cause))
        ? failure('这个项目的对话正被另一个程序使用，请关闭它后重试', 503, { cause })
        : cause
    })
    // the companions may not be there yet; SQLite then gives them the mode of their database
    await Promise.allSettled(['', '-wal', '-shm'].map(ending => chmod(path + ending, 0o600)))
    const settings = {
      steeringMode: 'all',
      retry: retryPolicy(),
      compaction: { reserveTokens: 16_384, keepRecentTokens: KEPT_CONTEXT_TOKENS },
      progress: { partialIntervalMs: 50, outputIntervalMs: 100 },
      contextRetentionMs: 60_000,
      documentRetentionMs: 60_000,
    } as const
    const identity = { attribution: null }
    host.harness = await Harness.open(storage, { models, registry, settings, identity, onReport }, background)
    return host
  }

  #install(catalog: AgentToolDefinition[]) {
    this.#registry.install((this.extension = this.#extend(this, catalog)))
  }

  /**
   * Before the first turn, and before tools are asked for by name. A store is opened with every canvas, and the device's
   * tools take a second to load.
   */
  async loadTools() {
    if (this.#toolsLoaded) return
    const catalog = await this.scope(this.options.catalog)
    if (!this.#toolsLoaded) this.#install(catalog)
    this.#toolsLoaded = true
  }

  readonly scope: Scope = async (work, metadata) => {
    if (metadata?.deleted) throw failure('对话已删除', 404)
    return this.options.scope(work, metadata)
  }

  get tools(): readonly ToolRegistration[] {
    return this.extension.tools ?? []
  }

  toolsNamed(names: readonly string[]) {
    return this.tools.filter(({ name }) => names.includes(name))
  }

  /** Changes that look before they write run one at a time. Work in here must not ask for admission again. */
  admit<Result>(work: () => Promise<Result>) {
    return this.#admission(work)
  }

  commit<Result>(change: (tx: Tx) => Result | Promise<Result>) {
    return this.harness.commit(change, background)
  }

  async metadata(id: ConversationId): Promise<AgentMetadata> {
    return (await this.harness.snapshot(AgentMetadata, id, background)) ?? AgentMetadata.definition.initial()
  }

  live(id: ConversationId) {
    return this.harness.snapshot(LiveDoc, id, background)
  }

  inbox(id: ConversationId) {
    return this.harness.snapshot(InboxDoc, id, background)
  }

  async conversation(id: ConversationId) {
    const conversation = await this.harness.conversation(id, background)
    if (!conversation) throw failure('对话不存在', 404)
    return conversation
  }

  async available(id: ConversationId) {
    const { file, deleted } = await this.metadata(id)
    if (!file || deleted) throw failure('对话已删除或不存在', 404)
    return this.conversation(id)
  }

  async toolNames(id: ConversationId) {
    const { tools } = await (await this.conversation(id)).agent(background)
    return tools.map(({ name }) => name)
  }

  create({ metadata = {}, history = [], tools, instructions }: NewConversation) {
    const agent = {
      extensions: [this.extension],
      tools: tools ? this.toolsNamed(tools) : { remove: this.toolsNamed(['report']) },
      ...(instructions && { instructions }),
    }
    const init = async (tx: Tx, id: ConversationId) => {
      if (metadata.parentId && (await tx.doc(AgentMetadata, metadata.parentId)).deleted)
        throw failure('父对话已删除', 404)
      await beginMetadata(tx, id, metadata)
      for (const entry of history) await tx.appendEntry(id, plain(entry))
    }
    return this.harness.createConversation({ ownership: { kind: 'ownerless' }, agent, init }, background)
  }

  configure(id: ConversationId, patch: MetadataPatch, agent?: AgentChange) {
    return this.commit(async tx => {
      const metadata = await livingMetadata(tx, id)
      if (agent) await configure(tx, id, agent)
      Object.assign(metadata, plain(typeof patch === 'function' ? patch(metadata) : patch))
    })
  }

  /** With `expectedTail`, only into a conversation that rests and whose log still ends with that entry. */
  write(id: ConversationId, write: { requestId: string; entries: EntryDraft[]; expectedTail?: number }) {
    const { requestId, expectedTail } = write
    const [entry, ...others] = plain(write.entries)
    return this.admit(async () => {
      const conversation = await this.available(id)
      if (expectedTail !== undefined) {
        const moved = !(await this.rests(id)) || (await newestEntryId(this.harness, id)) !== expectedTail
        if (moved) throw failure('对话状态已变化，请重试编辑', 409)
      }
      await this.commit(async tx => {
        if (await tx.submissionByRequest(id, requestId)) return
        await conversation.admit(tx, { type: 'write', requestId, entry: entry! })
        for (const other of others) await tx.appendEntry(id, other)
      })
    })
  }

  /** Nothing runs, and nothing waits to. */
  async rests(id: ConversationId) {
    return !isBusy(await this.live(id)) && !(await this.inbox(id))?.items.length
  }

  compact(id: ConversationId, instructions: string) {
    return this.admit(async () => (await this.available(id)).compact(instructions, background))
  }

  close() {
    return this.harness.close(background)
  }
}

/** Gives a new conversation its metadata, with a file and a timeline of its own. */
export async function beginMetadata(tx: Tx, id: ConversationId, given: Partial<AgentMetadata>) {
  const metadata = await tx.doc(AgentMetadata, id)
  Object.assign(metadata, plain(given), {
    timelineId: crypto.randomUUID(),
    file: given.file || newConversationPath(),
    createdAt: given.createdAt || now(),
  })
  return metadata
}

/** The metadata, to be changed in this commit. */
export async function livingMetadata(tx: Tx, id: ConversationId) {
  const metadata = await tx.doc(AgentMetadata, id)
  if (metadata.deleted) throw failure('对话已删除', 404)
  return metadata
}
