import { randomBytes } from 'node:crypto'
import { signInFailed } from '#cloud-client/sign-in/account'
import { failure } from '#contracts/errors'
import type { ModelFetch } from '#runtime-core/model-transport'

const GENERATE = /^(.*)\/models\/([^/]+):(generateContent|streamGenerateContent)$/
const EVENT_CHARACTERS = 10 * 1024 * 1024

/** Sends a plain Gemini request in the envelope of Code Assist, and takes the answer out of its own. */
export async function fetchGoogleCodeAssist(url: URL, init: RequestInit, project: string, send: ModelFetch) {
  const [, base, model, method] = GENERATE.exec(url.pathname) ?? []
  if (!model || init.method !== 'POST') throw signInFailed()
  const streams = method === 'streamGenerateContent'
  const body = JSON.stringify({
    model: decodeURIComponent(model),
    project,
    user_prompt_id: randomBytes(16).toString('hex'),
    request: await new Response(init.body).json(),
  })
  const response = await send(new URL(`${url.origin}${base}:${method}${streams ? '?alt=sse' : ''}`), {
    ...init,
    body,
  })
  if (!response.ok || !response.body) return response
  if (!streams) return Response.json(unwrap(await response.text()))

  const events = response.body
    .pipeThrough(new TextDecoderStream())
    .pipeThrough(unwrapEvents())
    .pipeThrough(new TextEncoderStream())
  return new Response(events, { headers: { 'content-type': 'text/event-stream' } })
}

function unwrap(json: string): unknown {
  const envelope = JSON.parse(json)
  return envelope?.response ?? envelope
}

function unwrapEvents() {
  let unfinished = ''
  const passOn = (event: string, out: TransformStreamDefaultController<string>) => {
    const data = event
      .split(/\r?\n/)
      .filter(line => line.startsWith('data:'))
      .map(line => line.slice(5).trimStart())
      .join('\n')
    if (data) out.enqueue(`data: ${JSON.stringify(unwrap(data))}\n\n`)
  }
  return new TransformStream<string, string>({
    transform(piece, out) {
      unfinished += piece
      if (unfinished.length > EVENT_CHARACTERS) throw failure('文本模型响应过大，未接收完整结果', 502)
      const events = unfinished.split(/\r?\n\r?\n/)
      unfinished = events.pop()!
      for (const event of events) passOn(event, out)
    },
    flush: out => passOn(unfinished, out),
  })
}
