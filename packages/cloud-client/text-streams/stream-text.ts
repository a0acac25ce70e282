import type { ServerResponse } from 'node:http'
import type { AgentModelOptions } from '#cloud-client/agent-model'
import type { TextModelChoice } from '#cloud-client/text-models'
import { failure, StatusError } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { textModelFailureCopy } from '#contracts/models/text-model-errors'
import { OFFICIAL_PROVIDER_ID, type TextBilling } from '#contracts/models/text-models'
import type { TextOperation } from '#runtime-core/text-operations'
import { translate } from '#runtime-core/translation'
import { createEventStream } from './event-stream.ts'
import { readTextRequest } from './text-request.ts'

type Generation<Session> = {
  response: ServerResponse
  session: Session
  body: JsonRecord
  operation: TextOperation
}

/** How a model is reached. Where a service charges for the call, it opens the stream once that has been accepted. */
export type Connect<Session> = (
  choice: TextModelChoice,
  asked: { session: Session; operation: TextOperation; openStream(): void },
) => Promise<{ settings: AgentModelOptions; metered?: MeteredCall }>

export type MeteredCall = {
  billing(): TextBilling
  /** Why the call didn't leave: the model library keeps only the words of what its fetch throws. */
  refusal(): unknown
}

/** All that a reader learns of what went wrong behind the app's own models. */
export const UNAVAILABLE = '模型调用暂不可用，请稍后再试'

/** Streams a model's answer as it comes. Once the stream is open, a failure of the model is its last event. */
export async function streamAnswer<Session>(connect: Connect<Session>, generation: Generation<Session>) {
  const { response, session, body, operation } = generation
  const choice = {
    providerId: String(body.providerId || OFFICIAL_PROVIDER_ID),
    modelId: String(body.modelId),
  }
  const { context, toolChoice, parallelToolCalls } = readTextRequest(body)
  using events = createEventStream(response)
  const { settings, metered } = await connect(choice, { session, operation, openStream: events.open })

  const { createAgentModel } = await import('#cloud-client/agent-model')
  const { runtime, model } = createAgentModel({ ...settings, parallelToolCalls })
  const { signal } = operation
  if (!metered) await operation.dispatch(events.open)
  const options = {
    signal,
    maxRetries: 0,
    ...(context.tools?.length && { toolChoice: toolChoice as 'auto' }),
  }
  const stream = runtime.streamSimple(model, context, options)
  for await (const event of stream) {
    if (event.type === 'text_delta') events.send({ type: 'text', delta: event.delta })
    if (event.type === 'thinking_delta') events.send({ type: 'reasoning', delta: event.delta })
  }
  const message = await stream.result()
  signal.throwIfAborted()
  if (!response.headersSent) {
    const refusal = metered?.refusal()
    throw failure(UNAVAILABLE, refusal instanceof StatusError ? refusal.status : 502)
  }

  const billing = metered?.billing()
  if (message.stopReason === 'error' || message.stopReason === 'aborted') {
    events.send({
      type: 'error',
      message: translate(metered ? UNAVAILABLE : textModelFailureCopy(message.errorMessage)),
      billing,
    })
  } else {
    const total = !billing ? 0 : billing.status === 'settled' ? billing.chargedPoints : null
    const usage = { ...message.usage, cost: { ...message.usage.cost, total } }
    events.send({ type: 'done', message: { ...message, usage }, billing })
  }
  response.end()
}
