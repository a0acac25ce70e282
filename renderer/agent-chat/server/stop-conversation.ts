import type { ConversationView } from '#contracts/agent/conversation-view'
import { failure } from '#contracts/errors'
import { pause } from '#contracts/pause'
import type { AgentClient } from './agent-client.ts'

export const NOT_STOPPED = '停止未完成，请重试'

const MOST_LOOKS = 12
const BETWEEN_LOOKS = 500

/** Works without the stream too. An older conversation has none to tell that it has stopped, so its view is given. */
export async function requestStop(client: AgentClient, file: string): Promise<ConversationView | undefined> {
  const durable = (await client.get(file, NOT_STOPPED)).nativeId !== undefined
  const { stopped } = await client.stop(file, durable)
  if (durable && stopped === true) return undefined
  for (let looks = 0; !durable && typeof stopped === 'boolean' && looks < MOST_LOOKS; looks++) {
    const view = await client.get(file, NOT_STOPPED)
    if (!view.running) return view
    await pause(BETWEEN_LOOKS)
  }
  throw failure(NOT_STOPPED, 502)
}
