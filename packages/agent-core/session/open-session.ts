import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { InMemoryCredentialStore, type ModelThinkingLevel } from '@earendil-works/pi-ai'
import {
  createAgentSession,
  DefaultResourceLoader,
  ModelRuntime,
  SessionManager,
  SettingsManager,
  type ToolDefinition,
} from '@earendil-works/pi-coding-agent'
import type { OpenedModel } from '#agent-core/agent-services'
import { retryPolicy } from '#agent-core/agent-settings'
import { isSafeAgentSessionFile, resetAgentSession } from '#agent-core/single-file/session-files'
import { noUsage } from '#agent-core/token-counts'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { withReplyLanguage } from '#runtime-core/reply-language'

export type SessionOptions = OpenedModel & {
  /** The user's session folder. */
  cwd: string
  systemPrompt: string
  tools?: ToolDefinition[]
  thinkingLevel?: string
  /** Without it, nothing of the session is kept. */
  stored?: StoredSession
}

type StoredSession = {
  /** The file to go on with. Where it can't be used, a new one begins with `history`. */
  sessionFile?: string
  history?: { role: string; content: string }[]
  /** The message that leaves the session, with all that came after it. */
  resendFrom?: string
  onSessionFile?(file: string): unknown
}

const USER_MESSAGE = 'quorvexUserMessage'

/** Marks the place of a page's message in a session, to which it can be taken back. */
export function noteUserMessage(
  log: SessionManager,
  { entryId, content, mentions = [], attachments = [] }: AgentChatMessage,
) {
  log.appendCustomEntry(USER_MESSAGE, { messageId: entryId, content, mentions, attachments })
}

/** A session that has our prompt and our tools, and finds nothing by itself. */
export async function openSession(options: SessionOptions) {
  const { cwd, runtime, model, tools = [], stored } = options
  await mkdir(cwd, { recursive: true, mode: 0o700 })
  const { log, seeded } = stored
    ? await openLog(options, stored)
    : { log: SessionManager.inMemory(cwd), seeded: false }

  const modelRuntime = await ModelRuntime.create({
    credentials: new InMemoryCredentialStore(),
    modelsPath: null,
    refreshOnCreate: false,
  })
  modelRuntime.registerNativeProvider(runtime.getProvider(model.provider)!)
  // warming a cache would be a paid request that nobody asked for
  const settingsManager = SettingsManager.inMemory({
    retry: retryPolicy(),
    cacheWarming: 'off',
    images: { autoResize: false },
  })
  const agentDir = join(cwd, '.agent')
  const systemPrompt = withReplyLanguage(options.systemPrompt)
  const resourceLoader = new DefaultResourceLoader({
    cwd,
    agentDir,
    settingsManager,
    noExtensions: true,
    noSkills: true,
    noPromptTemplates: true,
    noThemes: true,
    noContextFiles: true,
    // as the loader's own `systemPrompt` it would be read as a file where it names one, and be added to
    extensionFactories: [api => void api.on('before_agent_start', () => ({ systemPrompt }))],
  })
  await resourceLoader.reload()

  const names = tools.map(({ name }) => name).sort()
  const { session } = await createAgentSession({
    cwd,
    agentDir,
    modelRuntime,
    model,
    thinkingLevel: (options.thinkingLevel ?? 'off') as ModelThinkingLevel,
    noTools: 'builtin',
    tools: names,
    customTools: tools,
    resourceLoader,
    sessionManager: log,
    settingsManager,
  })

  const active = session.getActiveToolNames().sort()
  const same = String(active) === String(names)
  console.log(`[agent] 工具白名单自检 ${same ? 'PASS' : 'FAIL'} 期望=${names} 实际=${active}`)
  if (same) return { session, seeded }
  session.dispose()
  throw failure(msg`工具白名单自检失败：期望 ${names.join(', ')}，实际 ${active.join(', ')}`, 500)
}

async function openLog(
  { cwd, model }: SessionOptions,
  { sessionFile, history = [], resendFrom, onSessionFile }: StoredSession,
) {
  const goesOn = await isSafeAgentSessionFile(cwd, sessionFile)
  const log = goesOn ? SessionManager.open(sessionFile!, cwd) : SessionManager.create(cwd, cwd)
  try {
    await onSessionFile?.(log.getSessionFile()!)
  } catch (error) {
    if (!goesOn) await resetAgentSession(cwd, log.getSessionFile())
    throw error
  }
  if (goesOn && resendFrom) takeBack(log, resendFrom)
  if (!goesOn) seed(log, history, model)
  return { log, seeded: !goesOn && history.length > 0 }
}

function takeBack(log: SessionManager, messageId: string) {
  const noted = log
    .getBranch()
    .find(
      entry =>
        entry.type === 'custom' &&
        entry.customType === USER_MESSAGE &&
        (entry.data as { messageId: string }).messageId === messageId,
    )
  if (!noted) throw failure('重发消息不在当前对话中，请重新打开对话', 400)
  log.branch(noted.parentId ?? noted.id)
}

function seed(
  log: SessionManager,
  history: NonNullable<StoredSession['history']>,
  { api, provider, id }: OpenedModel['model'],
) {
  for (const [index, { role, content: text }] of history.entries()) {
    if (!text.trim()) continue
    const said = {
      content: [{ type: 'text' as const, text }],
      timestamp: Date.now() - (history.length - index) * 1000,
    }
    if (role === 'user') log.appendMessage({ ...said, role })
    if (role === 'assistant')
      log.appendMessage({ ...said, role, api, provider, model: id, stopReason: 'stop', usage: noUsage() })
  }
}
