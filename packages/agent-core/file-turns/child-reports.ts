/*
 * Passes a child conversation's status and text on to its parent. The news goes into the child's
 * entry in the parent's file first, and that updated entry is then sent to the child's own stream
 * and to the parent's model, if a turn of it can be reached. Reports pile up over the turn, and
 * each later update carries all of them.
 */
import { conversationKey } from '#agent-core/agent-call'
import {
  type ChildEntry,
  childEntryText,
  excerptForParent,
  subAgentUpdateMessage,
} from '#agent-core/prompts/delegation-texts'
import { listIn } from '#agent-core/single-file/stored-conversation'
import type { AgentStatus } from '#contracts/agent/conversation-view'
import { messageOf } from '#contracts/errors'
import type { SendEvent } from '#agent-core/turns/turn-context'
import type { FileTurnContext } from './file-turn-context.ts'

export type ParentReporter = ReturnType<typeof createParentReporter>

/** How one turn of a single-file child keeps its parent informed: in the parent's file, and in its running turn. */
export function createParentReporter(
  { conversationFiles, liveTurns }: FileTurnContext,
  file: string,
  parentFile: string,
  send: SendEvent,
) {
  const reports: string[] = []

  async function tell(status: AgentStatus, text: string) {
    const news = {
      status,
      result: excerptForParent(text, file),
      reports: reports.length ? excerptForParent(reports.join('\n\n'), file) : undefined,
      updateId: crypto.randomUUID(),
    }
    const entryIn = (parent: { subAgents?: ChildEntry[] }) =>
      listIn(parent.subAgents).find(child => child.file === file)
    let entry
    try {
      // A parent that doesn't list this child is left unwritten, and nothing is sent.
      if (!entryIn(await conversationFiles.read(parentFile))) return
      // Looked up afresh, as the entry may have gone since the read. The news then lands in a
      // throwaway object, and `entry` stays undefined.
      entry = entryIn(
        await conversationFiles.update(parentFile, parent => void Object.assign(entryIn(parent) ?? {}, news)),
      )
    } catch (error) {
      // the child's own conversation is worth going on with
      console.warn('[agent] 子会话状态回传失败:', messageOf(error))
    }
    if (!entry) return

    send({ type: 'subAgent', agent: entry })
    send({
      type: 'report',
      parentFile,
      file,
      name: entry.name,
      content: childEntryText(entry),
      id: news.updateId,
    })
    // A failure is only logged: the news is in the parent's file, and the parent's next turn hands
    // its children's entries to the model when it starts.
    await liveTurns
      .get(conversationKey(parentFile))
      ?.control?.notify(subAgentUpdateMessage(entry))
      .catch(error => console.warn('[agent] 父会话暂未接收更新，将在下一轮补送:', messageOf(error)))
  }

  return {
    tell,
    report(content: string) {
      reports.push(content)
      return tell('running', content)
    },
  }
}
