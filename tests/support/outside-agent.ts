import { Client, StreamableHTTPClientTransport, type Transport } from '@modelcontextprotocol/client'

export type OutsideAgent = Awaited<ReturnType<typeof connectAgent>>
/* eslint-disable-next-line @typescript-eslint/no-explicit-any -- whatever the tool answers */
type Answer = any

export const overHttp = (url: string, Authorization: string, language = 'zh-CN') =>
  new StreamableHTTPClientTransport(new URL(url), {
    requestInit: { headers: { Authorization, 'accept-language': language } },
  })

/** The official client, in the protocol of 2025 or of 2026. */
export async function connectAgent(transport: Transport, year: 2025 | 2026 = 2025) {
  const client = new Client(
    { name: 'test', version: '1' },
    year === 2026 ? { versionNegotiation: { mode: 'auto' } } : {},
  )
  await client.connect(transport)
  return {
    client,
    tools: async () => (await client.listTools()).tools.map(({ name }) => name),
    /** Fails with the tool's own words. */
    async call(name: string, args: Record<string, unknown> = {}, signal?: AbortSignal): Promise<Answer> {
      const { content, isError } = await client.callTool({ name, arguments: args }, { signal })
      const parts = content.length > 1 ? content.slice(0, -1) : content // the last one names project and canvas
      const [{ text = '' } = {}] = parts as { text?: string }[]
      if (isError) throw new Error(text)
      return parts.length > 1 ? parts : JSON.parse(text)
    },
  }
}
