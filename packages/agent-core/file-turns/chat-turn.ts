/*
 * Runs one chat request against a conversation kept in a file, from the check for a repeated
 * message to the closing event on the stream. Under the conversation's lock, the request's
 * settings go into the file first; then a live turn is registered, so that other requests can add
 * input or stop it while the model works. Events go to the transcript as well as to the page, and
 * the transcript is what each save of the turn writes back as messages. A turn that returns ends
 * in `finish`, one that throws in the catch of `converse`.
 */
import {
  conversationKey,
  readCanvasId,
  readMemorySwitch,
  readMessage,
  readModelChoice,
  textIn,
  titleOf,
} from '#agent-core/agent-call'
import { resolveContextWindow } from '#agent-core/agent-settings'
import { openLineStream } from '#agent-core/line-stream'
import { renderChatMessage } from '#agent-core/prompts/chat-message-text'
import { CHILD_WORKING, subAgentUpdateMessage } from '#agent-core/prompts/delegation-texts'
import { chatTurnPrompt } from '#agent-core/prompts/system-prompts'
import type { TurnControl, TurnResult } from '#agent-core/session/run-agent-turn'
import { listIn, type StoredConversation } from '#agent-core/single-file/stored-conversation'
import { addTokens, NO_TOKENS } from '#agent-core/token-counts'
import type { AgentChatMessage } from '#contracts/agent/chat-message'
import { NEW_CONVERSATION_NAME } from '#contracts/agent/conversation-ids'
import type { AgentTurnEvent } from '#contracts/agent/turn-events'
import { failure } from '#contracts/errors'
import { chatTools } from './chat-tools.ts'
import { createParentReporter } from './child-reports.ts'
import type { FileTurnContext, FileTurnServices } from './file-turn-context.ts'
import { conversationEvents } from './conversation-events.ts'
import { LiveAgentTurn } from './live-turn.ts'
import { openTurnModel, runTurn, type SendEvent } from '#agent-core/turns/turn-context'
import { modelErrorText } from '#agent-core/turns/turn-errors'
import { turnEndText } from './turn-end-text.ts'
import { createTurnTranscript, newUserMessage } from './turn-transcript.ts'

/** The conversation that a request names and the id of its message; each may be empty. */
export type ChatAddress = { file: string; inputId: string }

/** A message that the conversation already holds is answered with the conversation. Says whether it was. */
export async function replayed(
  { conversationFiles, call }: Pick<FileTurnContext, 'call'> & FileTurnServices,
  { file, inputId }: ChatAddress,
) {
  // A new conversation has no file, and a message without an id can't be recognised, so neither is
  // looked up.
  const conversation = file && inputId ? await conversationFiles.get(file) : undefined
  if (!conversation?.messages.some(({ role, entryId }) => role === 'user' && entryId === inputId))
    return false
  // Opened only after a match: on false the response is still unused, and the turn that follows
  // can stream into it.
  using stream = openLineStream<AgentTurnEvent>(call.response)
  stream.send({ type: 'sessionSnapshot', conversation })
  stream.send({ type: 'done' })
  return true
}

/** A turn of a conversation that is kept in one file; a new one where none is named. It ends with its request. */
export async function runChatTurn(context: FileTurnContext, address: ChatAddress) {
  const { call, conversationFiles, lock, liveTurns } = context
  // Requests that name no file share one key and so one lock; their live turn is registered under
  // the key of the file that gets created.
  const key = conversationKey(address.file || 'new')
  // Checked before the lock, because behind it the request would wait for the running turn instead
  // of being refused at once.
  if (liveTurns.has(key)) throw failure('当前对话正在处理，请补充当前任务', 409)
  await lock(key, async () => {
    // The client may have left during the wait for the lock.
    call.signal.throwIfAborted()
    // Asked again under the lock: whoever held it before may have stored this very message after
    // the caller's first check.
    if (await replayed(context, address)) return
    // A named file without a revision isn't brought back under its name; the turn goes into a
    // newly created conversation.
    const exists = address.file && (await conversationFiles.revision(address.file))
    const file = exists ? address.file : (await conversationFiles.create()).file
    // With a random id, a repeat of the same request can't be recognised and counts as a new
    // message.
    const message = newUserMessage(address.inputId || crypto.randomUUID(), readMessage(context.body))
    let session: string | undefined
    const stored = await conversationFiles.update(file, current => {
      // Taken before `prepare`, which may clear the field.
      session = current.agentSessionFile
      prepare(current, context, message)
    })
    // Only after the update, so that the file no longer points to the session when it is removed.
    // A conversation that never had one gets here too, with undefined.
    if (!stored.agentSessionFile) await conversationFiles.removeSession(session)
    await converse(context, file, stored, message)
  })
}

/**
 * Changes the stored conversation in place for the coming turn. The new message isn't added here;
 * the first save in `converse` writes it.
 */
function prepare(stored: StoredConversation, { body }: FileTurnContext, { id }: AgentChatMessage) {
  const { providerId, modelId, thinkingLevel } = readModelChoice(body)
  // The message may have been left waiting by an earlier turn; kept here, it would be both the
  // prompt and a waiting input.
  stored.pendingInputs = listIn(stored.pendingInputs).filter(({ entryId }) => entryId !== id)
  if (body.resendFrom) {
    const messages = listIn(stored.messages)
    // The resent message goes too, with all that follows it. Of six alternating messages,
    // resending the third user message gives `at` = 4, and the first four stay.
    const at = messages.findIndex(
      ({ role, id, entryId }) => role === 'user' && [id, entryId].includes(textIn(body.resendFrom)),
    )
    if (at < 0) throw failure('要重发的消息已不存在，请重新打开对话', 409)
    Object.assign(stored, { messages: messages.slice(0, at), stats: undefined, contextUsage: undefined })
    // the messages that a session began with have no marks in it to go back to
    if (stored.agentSessionSeeded) stored.agentSessionFile = stored.agentSessionSeeded = undefined
  }
  // The request's switch wins, then the stored one, then on. A stored false survives, as `??`
  // passes over null and undefined only.
  const memoryEnabled = readMemorySwitch(body) ?? stored.memoryEnabled ?? true
  Object.assign(stored, { providerId, modelId, memoryEnabled, thinkingLevel: thinkingLevel || undefined })
  stored.updatedAt = new Date().toISOString()
}

/**
 * For turns that returned a result. One that threw has no reason to look up, so the catch in
 * `converse` names its status itself.
 */
const STATUS_FOR_PARENT = {
  done: 'completed',
  aborted: 'cancelled',
  length: 'limited',
  error: 'error',
} as const

/**
 * Carries the turn through. `stored` is the state just after `prepare` and isn't refreshed: later
 * changes are made to what `update` hands over, and fresh state has to be read again.
 */
async function converse(
  context: FileTurnContext,
  file: string,
  stored: StoredConversation,
  message: ReturnType<typeof newUserMessage>,
) {
  const { call, body, conversationFiles, liveTurns, questions } = context
  const earlier = listIn(stored.messages)
  const transcript = createTurnTranscript([...earlier, message])
  const turn = new LiveAgentTurn({
    transcript,
    waiting: listIn(stored.pendingInputs),
    update: change => conversationFiles.update(file, change),
    answerQuestions: answer => questions.deliverToConversation(file, { answer }),
  })
  // The turn ends when the client leaves or when a stop request calls `turn.abort()`, whichever
  // comes first.
  const signal = AbortSignal.any([call.signal, turn.stopped])
  // Disposed when the function is left, after the finally below; closing waits in the same queue
  // as the events, so those already sent still go out.
  await using events = conversationEvents(context, file)
  // The transcript hears an event at once, while the stream may still be waiting for a file write,
  // so a save never lags behind the page.
  const send: SendEvent = event => {
    transcript.hear(event)
    events.send(event)
  }
  const parent = stored.parentFile ? createParentReporter(context, file, stored.parentFile, send) : undefined
  const tellMessage = ({ id, entryId = id, content, mentions, attachments }: AgentChatMessage) =>
    send({ type: 'userMessage', id: entryId, content, mentions, attachments })
  const log = (end: string) => console.log(`[agent] 回合结束 scope=main model=${stored.modelId} ${end}`)

  // Called with a control once the model can be reached. Called without one, it closes the turn:
  // `openTurn` no longer finds it and `persist` writes nothing, though `save` still does for the
  // ending.
  async function onReady(control?: TurnControl) {
    turn.control = control
    if (!control) return void (turn.closed = true)
    // children may have reported since the file was read
    for (const child of listIn((await conversationFiles.read(file)).subAgents))
      await control.notify(subAgentUpdateMessage(child))
    // An input that another request has queued in the meantime isn't steered twice, as `deliver`
    // skips what is no longer pending.
    for (const input of turn.unapplied) await turn.deliver(input)
  }

  function onSteeringApplied(steering: AgentChatMessage, textSoFar: string) {
    const id = steering.entryId ?? steering.id
    // Status and split both change before the save, so that one write moves the message from the
    // waiting inputs to the messages. With the status alone it would be in neither, with the split
    // alone in both.
    turn.inputs.get(id)!.status = 'applied'
    // If 120 characters had been said by now, the answer's first 120 become one reply, this
    // message follows, and the rest starts a new reply.
    transcript.split(steering, textSoFar)
    turn.persist().catch(() => {}) // the turn's last write fails in the same way, and says so
    send({ type: 'input', id, status: 'applied' })
    tellMessage(steering)
  }

  function touch(current: StoredConversation) {
    current.updatedAt = new Date().toISOString()
    // Only the placeholder name is replaced, and it stays if the message yields no title.
    if (current.name === NEW_CONVERSATION_NAME) current.name = titleOf(readMessage(body), 40) || current.name
  }

  // Ends a turn that returned a result, stopped and cut-off ones included. The file is written
  // before the parent and the page are told, so what they hear of is already stored.
  async function finish(result: TurnResult, contextWindow: number, seconds: number) {
    const { reason, text, stats: spent } = result
    let answer = text
    if (reason !== 'done') {
      // The note is a text block of its own, set off by a blank line only if there is text above
      // it. It is added to `answer` too, so that file and page agree.
      const [blockId, delta] = [crypto.randomUUID(), `${text && '\n\n'}${turnEndText(result)}`]
      answer += delta
      send({ type: 'text', blockId, delta })
      send({ type: 'text', blockId, done: true })
    }
    log(`reason=${reason} elapsed=${seconds.toFixed(1)}s tokens=${spent.input}/${spent.output}`)
    const { stats, contextUsage } = await turn.save({ answer }, current => {
      touch(current)
      if (result.seeded) current.agentSessionSeeded = true
      // Tokens add up over the conversation, but the speed is this turn's alone: 300 output tokens
      // in 12 seconds give 25. The floor of 0.001 keeps zero seconds from dividing by zero, and a
      // speed of 0 is stored as undefined.
      current.stats = {
        tokens: addTokens(current.stats?.tokens ?? NO_TOKENS, spent),
        tokensPerSecond: spent.output / Math.max(0.001, seconds) || undefined,
      }
      // Without a measured usage only the window's size is known, and null marks the rest as
      // unknown.
      current.contextUsage = result.contextUsage ?? {
        tokens: null,
        contextWindow: resolveContextWindow(contextWindow),
        percent: null,
      }
    })
    await parent?.tell(STATUS_FOR_PARENT[reason], answer)
    send({ type: 'stats', stats: stats!, contextUsage })
    send({ type: 'done' })
  }

  const key = conversationKey(file)
  const logLeaving = () => console.log('[agent] 客户端断开，abort 本轮')
  call.signal.addEventListener('abort', logLeaving)
  // From here on a second chat request gets the 409, and added input or a stop finds this turn.
  liveTurns.set(key, turn)
  try {
    // Before `accepted`, so that the page hears it only when the message is in the file.
    await turn.persist()
    send({ type: 'accepted' })
    send({ type: 'session', file })
    tellMessage(message)
    await parent?.tell('running', CHILD_WORKING)

    const began = performance.now()
    const opened = openTurnModel(context)
    // `history` holds the earlier messages only, as the new one goes in as the prompt.
    const result = await runTurn({
      ...opened,
      systemPrompt: chatTurnPrompt(await context.promptTexts(stored.memoryEnabled!), readCanvasId(body)),
      tools: await chatTools(context, { file, turn, toolLog: transcript.toolLog, parent, send, signal }),
      prompt: renderChatMessage(message),
      userMessage: message,
      stored: {
        sessionFile: stored.agentSessionFile,
        history: earlier.map(said => ({
          role: said.role,
          content: said.role === 'user' ? renderChatMessage(said) : textIn(said.content),
        })),
        resendFrom: textIn(body.resendFrom),
        // Written as soon as it is known, not with the final save, so that a turn that fails later
        // still leaves its session to go on from.
        onSessionFile: agentSessionFile =>
          turn.write(current => void Object.assign(current, { agentSessionFile })),
      },
      signal,
      send,
      onReady,
      onSteeringApplied,
    })
    await finish(result, opened.model.contextWindow, (performance.now() - began) / 1000)
  } catch (cause) {
    // First of all, so that no new input joins a turn that is ending.
    turn.closed = true
    const error = signal.aborted ? '已停止生成' : modelErrorText(cause)
    log(`reason=${signal.aborted ? 'aborted' : 'error'} message=${error}`)
    // No answer is given, so the text heard so far is kept, with the error on the last reply.
    await turn.save({ error }, touch).catch(() => {}) // it may be the file that has failed
    await parent?.tell(signal.aborted ? 'cancelled' : 'error', error)
    send({ type: 'error', message: error })
  } finally {
    call.signal.removeEventListener('abort', logLeaving)
    // Removed before `end` settles, so that whoever waits for it doesn't find the turn still
    // registered.
    liveTurns.delete(key)
    turn.end.resolve()
  }
}
