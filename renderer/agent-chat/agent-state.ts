/** What the agent does in any conversation of the project; `waiting` for an answer comes first. */
export type AgentState = 'waiting' | 'working' | ''

/** Whether a conversation works or waits, before the chat has been opened. */
export async function isAgentAtWork(directory: string) {
  const { createAgentClient } = await import('./server/agent-client.ts')
  const reply = await createAgentClient(directory)
    .list(false, AbortSignal.timeout(15_000))
    .catch(() => undefined) // whoever opens the chat hears why
  return Boolean(reply?.data.some(({ status }) => status))
}
