/*
 * Sends one turn to the server and reads the answer as a stream of events. Tool calls go to a
 * runner that executes them here and posts the outcome back; the other events go to a follower
 * that gathers the text by block and reports progress through `onEvent`. Both live for one turn
 * only, and one joined abort signal covers the request, the stream, the tools and their replies.
 * The text is returned once the stream has ended.
 */
import type {
  AgentTurnEvent,
  NodeReference,
  NodeTurnRequest,
  NodeTurnTool,
} from '#contracts/agent/turn-events'
import { nodeTurnApi } from '#contracts/api/agent'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { JsonRecord } from '#contracts/json'
import { workspaceRequestHeaders } from '#contracts/workspace/workspace-request'
import { translateUi } from '#renderer/i18n'
import { ask, fetchStream, withStreamSlot, readNdjsonStream } from '#renderer/requests'
import { assertWorkspaceScope, scopeSignal, type workInScope } from '#renderer/scope'
import { promptWithTexts, TEXT_ASSISTANT_PROMPT } from './text-prompts.ts'

/** What it throws goes back to the model, and the turn goes on. */
export type NodeTextTool = NodeTurnTool & { execute(args: JsonRecord, signal: AbortSignal): unknown }

export type NodeTextEvent =
  | { type: 'status'; message: string }
  | { type: 'text' | 'reasoning'; delta: string }
  /** The reply broke off and is said again from its start: of the text so far, only `text` holds. */
  | { type: 'retry'; text: string }
  | { type: 'toolStart'; id: string; name: string; args?: JsonRecord }
  | { type: 'toolEnd'; id: string; name: string; result?: string; isError: boolean }

/**
 * Having tools changes more than what the model may call: with none, the turn is sent in text mode
 * and the status messages speak of text. An empty `systemPrompt` counts as missing and gives way
 * to the default.
 */
export type NodeTextRequest = {
  providerId?: string
  modelId: string
  prompt: string
  references?: NodeReference[]
  systemPrompt?: string
  tools?: NodeTextTool[]
  signal?: AbortSignal
  onEvent?(event: NodeTextEvent): void
}

type Work = ReturnType<typeof workInScope>

/** Runs one turn of the agent for a node, and carries out the node's tools when the model calls them. */
export async function generateText(request: NodeTextRequest, work: Work) {
  assertWorkspaceScope(work.scope)
  const over = new AbortController()
  // The turn stops with whichever comes first: the end of this function, the end of the scope or
  // the caller's own signal, which is left out of the list when there is none.
  const signal = AbortSignal.any([over.signal, scopeSignal(), ...(request.signal ? [request.signal] : [])])
  const follower = createFollower(request)
  const answerCall = createToolRunner(request.tools ?? [], work, signal)
  try {
    return await withStreamSlot(async () => {
      const headers = { 'content-type': 'application/json', ...workspaceRequestHeaders() }
      const reply = await fetchStream(nodeTurnApi.begin.path, {
        method: 'POST',
        headers,
        body: JSON.stringify(turnOf(request)),
        signal,
      })
      // A tool call is awaited before the next event is read, so calls run one by one in the order
      // they arrive. A failure to answer leaves the loop and fails the turn, while a tool's own
      // error does not.
      for await (const event of readNdjsonStream(reply, signal))
        if (event.type === 'canvasCall') await answerCall(event)
        else follower.take(event)
      return { text: follower.text() }
    }, signal)
  } finally {
    over.abort() // the server ends a turn whose request has ended
  }
}

/**
 * Referenced texts are written into the prompt and also stay in `references`. Tools are copied
 * without `execute`, which remains on the page and is found again by name. `mode` is set only for
 * an empty list of tools; otherwise `false` is spread, which adds nothing.
 */
function turnOf({
  providerId,
  modelId,
  prompt,
  references = [],
  systemPrompt,
  tools = [],
}: NodeTextRequest): NodeTurnRequest {
  return {
    providerId,
    modelId,
    prompt: promptWithTexts(prompt, references),
    nodeTurn: {
      ...(!tools.length && { mode: 'text' }),
      references,
      systemPrompt: systemPrompt || TEXT_ASSISTANT_PROMPT,
      tools: tools.map(({ name, description, parameters }) => ({ name, description, parameters })),
    },
  }
}

const STATUS = {
  text: { accepted: '正在生成文本…', compacting: '正在整理文本上下文…', goingOn: '继续生成文本…' },
  tools: { accepted: 'Agent 已接收，正在处理…', compacting: '正在整理场景上下文…', goingOn: '继续处理…' },
}

/** Tells the node how its turn goes, and gathers the text. */
function createFollower({ tools, onEvent = () => {} }: NodeTextRequest) {
  const words = tools?.length ? STATUS.tools : STATUS.text
  // A map keeps a block in its first place when it is set again, so the joined text stays in the
  // order in which the blocks began.
  const blocks = new Map<string, string>()
  // A tool may be reported as running several times, but its start is told once.
  const started = new Set<string>()
  /** The reply that is being said; one that has called a tool is whole. */
  let lastReply: string | undefined
  const tell = (message: string) => onEvent({ type: 'status', message: translateUi(message) })
  const text = () => [...blocks.values()].join('\n')

  function take(event: AgentTurnEvent) {
    switch (event.type) {
      case 'accepted':
        return tell(words.accepted)
      case 'status':
        return tell(event.message)
      case 'compaction':
        return tell(event.active ? words.compacting : words.goingOn)
      case 'retry':
        // The node hears of a retry only if text was removed. With blocks "3:0" and "4:0" and last
        // reply "4", the second goes and the first stays. After a tool `lastReply` is undefined,
        // which matches no block, so nothing is dropped.
        if (event.active && event.source === 'model' && dropReply(blocks, lastReply))
          onEvent({ type: 'retry', text: text() })
        return
      case 'text':
      case 'thinking': {
        const { type, blockId, content, delta = '' } = event
        lastReply = replyOf(blockId)
        // `content` is the whole block and replaces it, while `delta` is added to what is there.
        // After "Once", a delta " upon" and a content "Once upon" both give "Once upon".
        if (type === 'text') blocks.set(blockId, content ?? (blocks.get(blockId) ?? '') + delta)
        return delta && onEvent({ type: type === 'text' ? 'text' : 'reasoning', delta })
      }
      case 'tool': {
        const { id, name, args, status, result } = event.tool
        lastReply = undefined
        if (status !== 'running')
          return onEvent({ type: 'toolEnd', id, name, result, isError: status === 'error' })
        if (!started.has(id)) onEvent({ type: 'toolStart', id, name, args })
        started.add(id)
      }
    }
  }

  return { take, text }
}

/** A block's id begins with the number of its reply. */
const replyOf = (blockId: string) => blockId.split(':')[0]

/** Whether it had said anything. */
function dropReply(blocks: Map<string, string>, reply?: string) {
  const said = [...blocks.keys()].filter(blockId => replyOf(blockId) === reply)
  for (const blockId of said) blocks.delete(blockId)
  return said.length > 0
}

function createToolRunner(tools: NodeTextTool[], work: Work, signal: AbortSignal) {
  const answered = new Set<string>()

  // Turns an unknown tool or a thrown error into an `error` for the model instead of failing the
  // turn. A tool that returns nothing yields null, because JSON would leave out an undefined
  // `result`.
  async function outcomeOf(name: string, args: JsonRecord) {
    const tool = tools.find(known => known.name === name)
    if (!tool) return { error: '工具名称与本轮草稿不一致，请重试' }
    try {
      return { result: (await tool.execute(args, signal)) ?? null }
    } catch (error) {
      return { error: (error as Error | undefined)?.message || '工具执行失败，请重试' }
    }
  }

  return async ({ callId, name, args }: Extract<AgentTurnEvent, { type: 'canvasCall' }>) => {
    // The id is recorded before the tool runs, so a repeated call fails the turn rather than
    // carrying out an edit twice.
    if (answered.has(callId)) throw failure('收到重复的工具调用，请重试')
    answered.add(callId)
    const result = { callId, ...(await outcomeOf(name, args)) }
    // A tool that failed because the turn was stopped has had its error caught as an ordinary
    // outcome. This check turns it back into an abort, and nothing is posted.
    signal.throwIfAborted()
    await ask(nodeTurnApi.toolResult, result, { signal, work, failed: () => msg`工具结果回传失败，请重试` })
  }
}
