// i18n-ignore-file: log lines
import {
  type AgentSession,
  calculateContextTokens,
  estimateTokens,
  getLastAssistantUsage,
  shouldCompact,
} from '@earendil-works/pi-coding-agent'
import { textOf } from '#agent-core/message-text'

const log = (line: string) => console.log(line)
const json = JSON.stringify

export function logContextBudget(session: AgentSession) {
  const { reserveTokens, keepRecentTokens } = session.settingsManager.getCompactionSettings()
  // Without a model the window is 0 and the threshold printed below is minus the reserve. With a
  // window of 200000 and a reserve of 16000 it is 184000; `keepRecentTokens` plays no part in it.
  const window = session.model?.contextWindow ?? 0
  log(
    `[agent] 上下文窗口=${window} 压缩预算 reserve=${reserveTokens} keepRecent=${keepRecentTokens} 阈值=${window - reserveTokens}`,
  )
}

/** With `KVT_AGENT_DUMP_CONTEXT=1`: how each message that the model has in mind begins. */
export function dumpContext({ sessionManager }: AgentSession) {
  if (process.env.KVT_AGENT_DUMP_CONTEXT !== '1') return
  // A context that can't be built costs a log line, not the session.
  try {
    const { messages } = sessionManager.buildSessionContext()
    const heads = messages.map(
      message => `${message.role}:${textOf('content' in message ? message.content : '').slice(0, 30)}`,
    )
    log(`[agent] 上下文(${heads.length} 条): ${json(heads)}`)
  } catch (error) {
    log(`[agent] 上下文 dump 失败: ${(error as Error).message}`)
  }
}

/** With `KVT_AGENT_PROBE_COMPACTION=1`: why a session does or doesn't compact itself. Answers what to call at its end. */
export function probeCompaction(session: AgentSession) {
  // The caller gets undefined here, so the function for the end may be called only if there is
  // one.
  if (process.env.KVT_AGENT_PROBE_COMPACTION !== '1') return
  const { agent, settingsManager, sessionManager } = session
  const settings = settingsManager.getCompactionSettings()
  // Read once: later probes keep judging by this window and these settings, while the messages are
  // read anew each time.
  const window = session.model?.contextWindow ?? 0

  function probe(label: string) {
    const { messages } = session
    const estimates = messages.map(estimateTokens)
    const estimate = estimates.reduce((sum, tokens) => sum + tokens, 0)
    const usage = getLastAssistantUsage(sessionManager.getBranch())
    // Stays 0 until an assistant message has reported usage, so the second verdict below then
    // judges an empty context.
    const used = usage ? calculateContextTokens(usage) : 0
    const shapes = messages.map(message => {
      const content = 'content' in message ? message.content : undefined
      const tokens = message.role === 'assistant' ? calculateContextTokens(message.usage) : null
      // Role, type of the content, whether it is a list, and the tokens reported: a user message
      // with plain text gives ["user","string",false,null].
      return [message.role, typeof content, Array.isArray(content), tokens]
    })
    // The same rule is asked twice, with the estimate and with the reported usage; where the
    // answers differ, the cause is the count, not the settings.
    log(
      `[probe:${label}] messages=${messages.length} 字符估算=${estimate} 最近usage=${used} contextWindow=${window} 阈值=${window - settings.reserveTokens} shouldCompact(字符)=${shouldCompact(estimate, window, settings)} shouldCompact(usage)=${shouldCompact(used, window, settings)}`,
    )
    log(`[probe:${label}] 形状 ${json(shapes)}`)
    log(`[probe:${label}] 逐条估算 ${json(estimates)}`)
  }

  log(
    `[probe] 建会话后 autoCompactionEnabled=${session.autoCompactionEnabled} settings=${json(settings)} usage=${json(session.getContextUsage())}`,
  )
  // `typeof` prints "function" for a hook that is set and "undefined" for one that isn't.
  log(
    `[probe] 压缩挂载点 agent.prepareNextTurnWithContext=${typeof agent.prepareNextTurnWithContext} agent.prepareNextTurn=${typeof agent.prepareNextTurn} session.model.contextWindow=${window}`,
  )
  probe('建会话')
  session.subscribe(({ type }) => void ((type === 'turn_end' || type === 'agent_end') && probe(type)))
  return (reason: string) =>
    log(`[probe] 回合结束后 usage=${json(session.getContextUsage())} reason=${reason}`)
}
