/*
 * Runs a model turn that does nothing but compact a conversation's session, then adds its token
 * cost to the file and streams the outcome. It takes the same lock as a chat turn but registers no
 * live turn, so a chat request that arrives meanwhile waits for it instead of being refused.
 */
import { conversationKey, textIn } from '#agent-core/agent-call'
import { BUILTIN_AGENT_PROMPT } from '#agent-core/prompts/builtin-prompt'
import { NOTHING_TO_COMPACT } from '#agent-core/session/turn-report'
import { isSafeAgentSessionFile } from '#agent-core/single-file/session-files'
import { addTokens, NO_TOKENS } from '#agent-core/token-counts'
import { agentConversationPath } from '#contracts/agent/conversation-ids'
import { failure, messageOf } from '#contracts/errors'
import { conversationEvents } from './conversation-events.ts'
import { openTurnModel, runTurn } from '#agent-core/turns/turn-context'
import type { FileTurnContext } from './file-turn-context.ts'

/** Has the model sum up the older part of a single-file conversation's session. */
export async function runCompaction(context: FileTurnContext) {
  const { call, body, conversationFiles, lock, liveTurns } = context
  const { signal } = call
  const file = agentConversationPath(body.sessionFile)
  const key = conversationKey(file)
  if (liveTurns.has(key)) throw failure('当前任务仍在运行，自动整理会在需要时进行', 409)

  await lock(key, async () => {
    signal.throwIfAborted()
    const { agentSessionFile: sessionFile } = await conversationFiles.read(file)
    // Thrown before the stream is opened, so it reaches the caller as a failure and not as an
    // event.
    if (!(await isSafeAgentSessionFile(conversationFiles.sessionDirectory(), sessionFile)))
      throw failure('请先完成一轮对话，再整理上下文')
    await using events = conversationEvents(context, file)
    const { send } = events
    send({ type: 'accepted' })
    try {
      const { stats: spent, contextUsage } = await runTurn({
        ...openTurnModel(context),
        systemPrompt: BUILTIN_AGENT_PROMPT,
        stored: { sessionFile },
        compactOnly: true,
        prompt: textIn(body.prompt),
        signal,
        send,
      })
      const { stats } = await conversationFiles.update(file, stored => {
        const tokens = addTokens(stored.stats?.tokens ?? NO_TOKENS, spent)
        // The new `stats` holds the running total alone, so the speed of the last chat turn is
        // dropped.
        Object.assign(stored, { stats: { tokens }, contextUsage, updatedAt: new Date().toISOString() })
      })
      send({ type: 'stats', stats: stats!, contextUsage })
    } catch (error) {
      const message = signal.aborted
        ? '上下文整理已停止，原始记录已保留'
        : '上下文整理未完成，原始记录已保留，可以重试'
      // Having nothing to compact arrives as an error too, told apart by its text. It is reported
      // as a status and followed by `done`, while other errors end the stream without one.
      if (!NOTHING_TO_COMPACT.test(messageOf(error))) return send({ type: 'error', message })
      send({ type: 'status', message: '当前上下文无需整理' })
    }
    send({ type: 'done' })
  })
}
