/*
 * Serves the scripted model over three routes: one prompt for one text, and two streaming
 * protocols. Each route checks its body, brings it into the shape of `Prepared` and has `answerTo`
 * judge the request, run the script and charge the account. The streaming routes then pass the
 * answer to `speak`. Refusals have to come before that, while a status can still be chosen. The
 * routes share the ledger and the memory of failures that happen once.
 */
import { z } from 'zod'
import { failure } from '#contracts/errors'
import { recordOf } from '#contracts/json'
import type { Ledger } from '#tools/local-cloud/account/ledger'
import { type Call, readInput, type Route } from '#tools/local-cloud/frame/route'
import { digest, type State } from '#tools/local-cloud/frame/state'
import { textModels } from '#tools/local-cloud/models/text-models'
import { readInstructions, readTurns, type Turn } from './conversation.ts'
import { completionsProtocol, type Protocol, responsesProtocol } from './protocols.ts'
import { type Answer, scriptAnswer } from './script.ts'
import { speak } from './speak.ts'

const bodyLimit = 64 * 1024 * 1024
export const creditsPerAnswer = 0.01
const maxTools = 350

const messages = z.array(z.unknown())
const oneShot = z.object({ model: z.string().optional(), modelId: z.string().optional(), prompt: z.string() })
/**
 * A message without a role is tested as the text `undefined` and so does not count as an
 * instruction.
 */
const isInstruction = (said: unknown) => /^(system|developer)$/.test(String(recordOf(said).role))
/**
 * Stricter than the other streaming request: instructions must stand in their own field and not
 * among the messages, and no earlier response may be referred to, so the conversation comes whole
 * each time. With tools, both `tool_choice` and `parallel_tool_calls` must be given; the latter
 * may be false, hence the comparison with undefined.
 */
const responsesRequest = z
  .object({
    model: z.string(),
    input: z.union([z.string(), messages.refine(said => !said.some(isInstruction))]),
    instructions: z.string().min(1),
    tools: z.array(z.looseObject({ strict: z.boolean() })).default([]),
    tool_choice: z.unknown().optional(),
    parallel_tool_calls: z.boolean().optional(),
    store: z.literal(false),
    reasoning: z.object({ effort: z.string().optional() }).nullish(),
    previous_response_id: z.undefined().optional(),
    stream: z.literal(true),
  })
  .refine(
    ({ tools, tool_choice: choice, parallel_tool_calls: parallel }) =>
      !tools.length || (choice && parallel !== undefined),
  )
const completionsRequest = z.object({
  model: z.string(),
  messages,
  tools: messages.default([]),
  reasoning_effort: z.string().optional(),
  stream: z.literal(true),
})

export function textRoutes(state: State, ledger: Ledger): Route[] {
  // Digests of requests that have failed, kept for as long as these routes live.
  const failedOnce = new Set<string>()

  /** The scripted answer to a conversation, once it's clear that the model may be used and paid. */
  function answerTo(account: string, { model, effort, turns, ...setting }: Prepared) {
    const known = textModels.find(({ id }) => id === model)
    if (!known) throw failure('不支持的文本模型', 422, { code: 'model_not_found' })
    // A request that names no effort skips this check.
    if (effort && !known.reasoningEfforts.includes(effort))
      throw failure('当前模型不支持这个思考深度，请选择模型提供的档位', 400)
    if (!turns.some(({ who }) => who === 'user')) throw failure('缺少用户消息', 422)
    assertCredits(ledger, account)

    const answer = scriptAnswer(turns, setting)
    if (answer.fail) {
      // The digest covers the account and all turns, so the same script fails anew for another
      // account or in a longer conversation. With `!fail 500 once` the first request throws, and
      // an identical second one finds its digest and goes on to the answer.
      const request = digest(`${account} ${JSON.stringify(turns)}`)
      if (!answer.fail.once || !failedOnce.has(request)) {
        failedOnce.add(request)
        throw failure('模型调用暂不可用，请稍后再试', answer.fail.status)
      }
    }
    // Charged after the scripted failure, which therefore costs nothing, but before anything is
    // sent, so an answer that is cut or abandoned is still paid for.
    ledger.add(account, { reason: '文本模型对话', delta: -creditsPerAnswer })
    return {
      answer,
      usage: { input: tokens(turns), output: tokens(answer.parts), credits: creditsPerAnswer },
    }
  }

  async function stream(call: Call, request: Prepared, protocol: (identity: Identity) => Protocol) {
    // Must come before `speak`, which sends status 200 at once; a refusal thrown here can still
    // have its own status.
    const { answer, usage } = answerTo(call.account, request)
    const identity = { id: state.secret().slice(0, 16), model: request.model }
    await speak(call.response, protocol(identity), answer, usage)
  }

  return [
    {
      at: 'POST /api/imagine/text',
      async answer({ request, account }) {
        const { model, modelId, prompt } = await readInput(request, oneShot, bodyLimit)
        // `model` wins when both names are given.
        const chosen = model ?? modelId ?? ''
        // No tools are offered here, so a plain prompt is repeated back instead of getting the
        // sample answer. Only the parts and the usage are used: `!slow` and `!cut` have no effect
        // on this route.
        const { answer, usage } = answerTo(account, { model: chosen, turns: readTurns(prompt) })
        return { ok: true, text: textOf(answer), model: chosen, provider: 'quorvex', usage }
      },
    },
    {
      at: 'POST /api/imagine/desktop/model/responses',
      async answer(call) {
        const { model, input, instructions, tools, reasoning } = await readInput(
          call.request,
          responsesRequest,
          bodyLimit,
        )
        // 350 tools pass and 351 are refused.
        if (tools.length > maxTools) throw failure('工具数量超过模型上限', 400)
        await stream(
          call,
          {
            model,
            effort: reasoning?.effort,
            turns: readTurns(input),
            instructions,
            offersTools: tools.length > 0,
          },
          responsesProtocol,
        )
      },
    },
    {
      at: 'POST /api/imagine/desktop/model/chat/completions',
      async answer(call) {
        const {
          model,
          messages: said,
          tools,
          reasoning_effort: effort,
        } = await readInput(call.request, completionsRequest, bodyLimit)
        // The same messages are read twice: `readTurns` drops the system and developer ones, and
        // `readInstructions` keeps only those.
        await stream(
          call,
          {
            model,
            effort,
            turns: readTurns(said),
            instructions: readInstructions(said),
            offersTools: tools.length > 0,
          },
          completionsProtocol,
        )
      },
    },
  ]
}

export function assertCredits(ledger: Ledger, account: string) {
  // A balance of exactly one answer's price is enough.
  if (ledger.balance(account) < creditsPerAnswer) throw failure('积分不足，请先充值后使用', 402)
}

/**
 * The form that the routes share. Fields left out fall back to the defaults of `scriptAnswer`: no
 * instructions and no tools.
 */
type Prepared = {
  model: string
  effort?: string
  turns: Turn[]
  instructions?: string
  offersTools?: boolean
}
type Identity = { id: string; model: string }

/**
 * Reasoning and calls are left out, so an answer that is a single call gives an empty text.
 */
const textOf = ({ parts }: Answer) => parts.flatMap(part => (part.type === 'text' ? part.text : [])).join('')

/** A rough count: four signs make a token. */
const tokens = (said: unknown) => Math.ceil(JSON.stringify(said).length / 4)
