import type { AgentMention } from '#contracts/agent/chat-message'
import type { MentionPicker } from './mention-picker.ts'

/** A message doesn't wait longer for what it mentions. */
const PATIENCE_MS = 3000

/**
 * A mention with what its node or file holds by now: it may have been corrected since it was chosen. One that has gone,
 * is empty, lies on a canvas that isn't open or can't be read in time keeps what it had.
 */
export async function readMentionAgain(
  mention: AgentMention,
  picker: Pick<MentionPicker, 'selectCanvas' | 'selectAsset'>,
  given?: AbortSignal,
): Promise<AgentMention> {
  const { source } = mention
  const signal = AbortSignal.any([AbortSignal.timeout(PATIENCE_MS), ...(given ? [given] : [])])
  try {
    const { dataType, value } = await (source.kind === 'canvas'
      ? picker.selectCanvas({ ...source, signal })
      : picker.selectAsset({ path: source.path, signal }))
    return { ...mention, dataType, value }
  } catch {
    return mention
  }
}
