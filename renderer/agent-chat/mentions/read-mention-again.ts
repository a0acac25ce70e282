import type { AgentMention } from '#contracts/agent/chat-message'
import type { MentionPicker } from './mention-picker.ts'

/**
 * A mention with what its node or file holds by now: it may have been corrected since it was chosen. One that has gone,
 * is empty or lies on a canvas that isn't open keeps what it had.
 */
export async function readMentionAgain(
  mention: AgentMention,
  picker: Pick<MentionPicker, 'selectCanvas' | 'selectAsset'>,
  signal?: AbortSignal,
): Promise<AgentMention> {
  const { source } = mention
  try {
    const { dataType, value } = await (source.kind === 'canvas'
      ? picker.selectCanvas({ ...source, signal })
      : picker.selectAsset({ path: source.path, signal }))
    return { ...mention, dataType, value }
  } catch {
    return mention
  }
}
