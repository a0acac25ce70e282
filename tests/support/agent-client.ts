/*
 * Gives tests a client for the agent's HTTP interface that sends the headers a page would. `open`
 * starts to observe a conversation and keeps its view up to date from a stream of JSON lines,
 * while messages go out as separate requests; `until` joins the two by waiting for the view to
 * show what a test expects. Every request of a client shares its `owner`, which stays empty until
 * `signIn`.
 */
import { randomUUID } from 'node:crypto'
import { createInterface } from 'node:readline'
import { Readable } from 'node:stream'
import type { ReadableStream } from 'node:stream/web'
import { applyImmutable, type Op } from '@earendil-works/chord/delta'
import type { AgentConversationView, ConversationObserveEvent } from '#contracts/agent/conversation-view'

export type AgentClient = ReturnType<typeof agentClient>
export type TestChat = Awaited<ReturnType<AgentClient['open']>>

export const TEST_MODEL = 'gpt-6.1-sol'

async function* linesOf<Line>(reply: Response) {
  const input = Readable.fromWeb(reply.body as ReadableStream)
  for await (const line of createInterface({ input })) yield JSON.parse(line) as Line
}

/** Talks to the agent of a local server as the page does. */
export function agentClient({ address, token }: { address: string; token: string }, project = '') {
  // Read anew by each request, so signing in also changes the header for conversations that are
  // already open.
  let owner = ''
  const request = (method: string, path: string, body?: unknown, signal?: AbortSignal) =>
    fetch(new URL(path, address), {
      method,
      signal,
      headers: {
        cookie: `quor_desktop=${token}`,
        origin: address,
        'accept-language': 'zh-CN',
        'x-quorvex-workspace': '1',
        'x-workspace-owner': owner,
        'x-workspace-project': project,
      },
      body: body === undefined ? undefined : JSON.stringify(body),
    })

  /** The JSON reply with its status beside it. */
  async function ask(method: string, path: string, body?: unknown) {
    // "create" becomes "/api/agent/create", while a path with a leading slash is taken as it is.
    const reply = await request(method, path.startsWith('/') ? path : `/api/agent/${path}`, body)
    // The status comes last, so it wins over a field of that name in the body.
    return { ...(await reply.json()), status: reply.status }
  }

  /** Observes a conversation, a new one unless a file is named. */
  async function open(given?: string) {
    const file: string = given ?? (await ask('POST', 'create', {})).data.file
    const observerId = randomUUID()
    // Ends only the observing request; orders already sent to the agent are not aborted by it.
    const leaving = new AbortController()
    const reply = await request(
      'GET',
      `/api/agent/observe?sessionFile=${file}&observerId=${observerId}`,
      undefined,
      leaving.signal,
    )
    if (!reply.ok) throw new Error((await reply.json()).error)
    // Empty until the first snapshot, whatever its type says; patches build on that snapshot.
    let view!: AgentConversationView
    let changed = Promise.withResolvers<void>()
    const received = { lines: 0, bytes: 0 }
    let over = false

    const ended = (async () => {
      try {
        for await (const event of linesOf<ConversationObserveEvent>(reply)) {
          if (event.type === 'snapshot') view = event.conversation
          if (event.type === 'patch') view = applyImmutable(view, event.ops as Op[])
          received.lines++
          received.bytes += JSON.stringify(event).length
          changed.resolve()
        }
      } catch {
        // left, or the server was killed
      }
      // Set before the last wake-up, so that whoever waits sees the end instead of waiting for
      // good.
      over = true
      changed.resolve()
    })()

    /** The first truthy thing that `find` makes of the view. */
    async function until<Found>(find: (view: AgentConversationView) => Found) {
      // A fresh promise is made before the view is read again, so a change in between isn't lost.
      // The view is tried before `over`, so a match in the last one still counts after the stream
      // has ended.
      for (; ; changed = Promise.withResolvers()) {
        const found = view && find(view)
        if (found) return found as NonNullable<Found>
        if (over) throw new Error(`The stream ended at ${JSON.stringify(view)}`)
        await changed.promise
      }
    }
    const about = (method: string, route: string, body: object = {}) =>
      ask(method, route, { sessionFile: file, ...body })
    async function send(prompt: string, more: object = {}) {
      const body = { inputId: randomUUID() as string, observerId, modelId: TEST_MODEL, prompt, ...more }
      // `more` may bring its own `inputId`, so the one returned is taken from the body.
      return { ...(await about('POST', 'submit', body)), inputId: body.inputId }
    }
    /** Sends a message and waits for the end of its turn. */
    async function say(prompt: string, more?: object) {
      const { inputId, error } = await send(prompt, more)
      if (error) throw new Error(error)
      // Not running is not enough: before the turn begins, that holds as well. The message with
      // this id must be there, too.
      await until(({ messages, running }) => !running && messages.some(({ id }) => id === inputId))
      return view.messages.at(-1)!
    }

    // Nobody gets the chat before its first snapshot, so `view()` has something to return.
    await until(() => true)
    return { file, received, ended, until, about, send, say, view: () => view, leave: () => leaving.abort() }
  }

  return {
    request,
    ask,
    open,
    async signIn(email = `${randomUUID()}@example.com`) {
      await ask('POST', '/api/imagine/email/verify-code', { email, code: '123456' })
      const { user } = (await ask('GET', '/api/imagine/session')).session
      // Without a workspace key, a user with the id 7 becomes "user:7".
      owner = user.workspaceKey || `user:${user.id}`
      return email
    },
  }
}

/**
 * Tool calls of all messages in their order; a message without parts adds none.
 */
export const toolCalls = ({ messages }: Pick<AgentConversationView, 'messages'>) =>
  messages.flatMap(({ parts = [] }) => parts.flatMap(part => (part.type === 'tool' ? part.tool : [])))

export { call } from '#tools/local-cloud/text/director'
