import { canvasPluginClientIds, mcpClientApps } from '#contracts/mcp/agent-apps'

/** A plug-in that waits on this machine for its access. */
export type CanvasPairing = { client: string; label: string; port: number; challenge: string }

export const CANVAS_PLUGIN_SCHEME = 'quorvex-canvas'

const LINK = new RegExp(
  `^${CANVAS_PLUGIN_SCHEME}://pair/([a-z-]+)\\?port=([1-9]\\d{3,4})&challenge=([\\da-f]{64})$`,
)
const canvasPluginClients = new Map(
  canvasPluginClientIds.map(id => [id === 'portable' ? 'cursor' : (id as string), mcpClientApps[id].label]),
)

function parseCanvasPluginPairing(text: string): CanvasPairing | undefined {
  const [, client = '', digits, challenge = ''] = LINK.exec(text) ?? []
  const [label, port] = [canvasPluginClients.get(client), Number(digits)]
  return label && port > 1024 && port <= 65535 ? { client, label, port, challenge } : undefined
}

/** Any web page can open such a link, so the user is asked only when the plug-in is really there. */
async function deliverCanvasPairing(
  { client, port, challenge }: CanvasPairing,
  makeAnswer: () => Promise<object>,
) {
  const send = (method: string, body?: string) =>
    fetch(`http://127.0.0.1:${port}/canvas-plugin/pair/${challenge}`, {
      method,
      body,
      headers: { 'x-quor-canvas-pairing': challenge, ...(body && { 'content-type': 'application/json' }) },
      redirect: 'error',
      signal: AbortSignal.timeout(3000),
    })
  const probe = await send('HEAD')
  if (probe.status !== 204 || probe.headers.get('x-quor-canvas-client') !== client) return
  const reply = await send('POST', JSON.stringify(await makeAnswer()))
  await reply.body?.cancel()
  if (!reply.ok) throw new Error('Canvas pairing could not be delivered')
}

/** One pairing at a time. A link waits for the window; one that comes during a pairing is dropped. */
export function createPairingLinks() {
  let pending: CanvasPairing | undefined
  let answer: ((pairing: CanvasPairing) => Promise<object>) | undefined
  let isRunning = false

  async function runCanvasPairing() {
    const [pairing, makeAnswer] = [pending, answer]
    if (!pairing || !makeAnswer) return
    pending = undefined
    isRunning = true
    await deliverCanvasPairing(pairing, () => makeAnswer(pairing)).catch(() =>
      console.warn('Canvas plugin pairing did not finish'),
    )
    isRunning = false
  }

  return {
    /** Takes the first pairing link among the texts, and says whether there was one. */
    accept(texts: string[]) {
      const pairing = texts.map(parseCanvasPluginPairing).find(Boolean)
      if (pairing && !isRunning) {
        pending = pairing
        void runCanvasPairing()
      }
      return pairing !== undefined
    },
    answerWith(makeAnswer: NonNullable<typeof answer>) {
      answer = makeAnswer
      void runCanvasPairing()
    },
  }
}
