/*
 * Turns one parsed request into a stream of events from a text model. The provider decides the
 * road: the app's own models are checked for access and metered through the host, while the user's
 * models take their settings from `providers`. Both then run through `createAgentModel`, and text
 * and thoughts are sent as they arrive, followed by a closing `done` or `error` event. What fails
 * before the stream opens is thrown instead, so the caller can still answer with a status.
 */
import type { ServerResponse } from 'node:http'
import type { AgentModelOptions } from '#cloud-client/agent-model'
import type { TextModelChoice } from '#cloud-client/text-models'
import { failure, StatusError } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { textModelFailureCopy } from '#contracts/models/text-model-errors'
import { OFFICIAL_PROVIDER_ID, type PublicTextModel } from '#contracts/models/text-models'
import type { TextOperation } from '#runtime-core/text-operations'
import { translate } from '#runtime-core/translation'
import { createEventStream } from './event-stream.ts'
import { type AiHost, type AiSession, barrierOf, type TextMeter } from './host-services.ts'
import { readTextRequest } from './text-request.ts'

/** The user's own providers, where there are any. */
export type UserProviders = {
  models(): Promise<PublicTextModel[]>
  settings(choice: TextModelChoice): Promise<AgentModelOptions>
}

export type TextSources<Session extends AiSession> = { host?: AiHost<Session>; providers?: UserProviders }

/**
 * `body` is already parsed, and `operation` supplies the signal that cancels the generation; the
 * caller finishes the operation.
 */
type Generation<Session> = {
  response: ServerResponse
  session: Session
  body: JsonRecord
  operation: TextOperation
}

/** All that a reader learns of what went wrong behind the app's own models. */
const UNAVAILABLE = '模型调用暂不可用，请稍后再试'

/** Streams a model's answer as it comes. Once the stream is open, a failure of the model is its last event. */
export async function streamAnswer<Session extends AiSession>(
  { host, providers }: TextSources<Session>,
  generation: Generation<Session>,
) {
  const { response, session, body, operation } = generation
  // A missing or empty `providerId` means the app's own models.
  const choice = {
    providerId: String(body.providerId || OFFICIAL_PROVIDER_ID),
    modelId: String(body.modelId),
  }
  const { context, toolChoice, parallelToolCalls } = readTextRequest(body)
  // `using` disposes of the event stream on every way out, thrown errors included.
  using events = createEventStream(response)

  let settings: AgentModelOptions
  // Set only for the app's own models; further down its presence also decides who opens the stream
  // and how a failure is worded.
  let meter: TextMeter | undefined
  /** The model library keeps only the words of what its fetch throws. */
  let refusal: unknown
  if (choice.providerId === OFFICIAL_PROVIDER_ID) {
    if (!host) throw failure(UNAVAILABLE, 503)
    const { assertTextAccess, assertTextIdentity, createTextMeter } = host.cloudServices
    await assertTextAccess(session)
    const own = ownSettings(host, session, choice.modelId)
    const { fetch: sendMetered } = (meter = createTextMeter(session, 'compat_text'))
    // what has been sent is charged, so it runs to its end, with a reader or without
    operation.continueAfterDisconnect(true)
    // Identity is checked again just before the request leaves. The stream opens only after that,
    // so a refusal leaves the headers unsent and can still become a proper status.
    const fetchImpl: typeof fetch = async (...call) => {
      await operation
        .dispatch(() => assertTextIdentity(session))
        .catch(error => Promise.reject((refusal = error)))
      events.open()
      return sendMetered(...call)
    }
    settings = { ...own, fetchImpl }
  } else {
    if (!providers) throw failure('供应商不存在，请在设置 → 文本模型里重新添加')
    settings = await providers.settings(choice)
  }

  const { createAgentModel } = await import('#cloud-client/agent-model')
  const { runtime, model } = createAgentModel({ ...settings, parallelToolCalls })
  const { signal } = operation
  // The user's models have no metered fetch to open the stream, so it is opened here before the
  // model is called.
  if (!meter) await operation.dispatch(events.open)
  // No retries, so a failed request is not sent, or charged, a second time. A tool choice is
  // passed only along with tools; an empty list adds nothing.
  const options = {
    signal,
    maxRetries: 0,
    ...(context.tools?.length && { toolChoice: toolChoice as 'auto' }),
  }
  const stream = runtime.streamSimple(model, context, options)
  // Other events are not forwarded as they come; tool calls reach the reader within the message of
  // `done`.
  for await (const event of stream) {
    if (event.type === 'text_delta') events.send({ type: 'text', delta: event.delta })
    if (event.type === 'thinking_delta') events.send({ type: 'reasoning', delta: event.delta })
  }
  const message = await stream.result()
  // A cancelled generation leaves by throwing, before any closing event is sent.
  signal.throwIfAborted()
  // Unsent headers mean that no request got through. A refusal with status 401 is answered with
  // 401, and anything without a status of its own with 502.
  if (!response.headersSent) throw failure(UNAVAILABLE, refusal instanceof StatusError ? refusal.status : 502)

  const billing = meter?.summary()
  if (message.stopReason === 'error' || message.stopReason === 'aborted') {
    events.send({
      type: 'error',
      message: translate(meter ? UNAVAILABLE : textModelFailureCopy(message.errorMessage)),
      billing,
    })
  } else {
    // Settled billing of 12 points gives 12, billing not yet settled gives null for an unknown
    // cost, and a user's own model gives 0.
    const total = !billing ? 0 : billing.status === 'settled' ? billing.chargedPoints : null
    const usage = { ...message.usage, cost: { ...message.usage.cost, total } }
    events.send({ type: 'done', message: { ...message, usage }, billing })
  }
  response.end()
}

/**
 * Gathers the settings of one of the app's models, or throws before a meter exists. `enabled` is
 * dropped from what is returned, as it serves only this check.
 */
function ownSettings<Session extends AiSession>(
  { management, cloudServices }: AiHost<Session>,
  session: Session,
  modelId: string,
) {
  const { enabled, ...settings } = cloudServices.textSettings(modelId, session)
  if (!enabled) throw failure(UNAVAILABLE, 503)
  if (!settings.apiKey) throw failure('模型服务暂时不可用，请稍后再试', 503)
  const modelEntry = cloudServices.textModelById(modelId)
  if (!modelEntry) throw failure('不支持的文本模型')
  // Any barrier ends in 403; only the wording tells a paused model from one not open to this
  // account.
  const barrier = barrierOf(management, session, modelId)
  if (barrier)
    throw failure(barrier === 'paused' ? '这个文本模型已暂停' : '这个文本模型未对你的账号开放', 403)
  return { ...settings, modelId, modelEntry }
}
