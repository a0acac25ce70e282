/*
 * Answers the model routes: the merged list of text models, the list of media models, generation,
 * and the settings of the user's own providers. A generation request goes one of two ways once its
 * body is read: to the cloud when its provider is the official one or is missing, otherwise to the
 * answer function of its route. Work tied to the account shares one abort controller, which
 * accountChanged aborts and replaces, so a request begun under one account ends with a 409 instead
 * of an answer meant for the next. Checks of the user's own providers end with their client alone.
 */
import { pipeline } from 'node:stream/promises'
import { promptWithReferences } from '#cloud-client/model-prompts'
import { assertOwnTextModelRegistry } from '#cloud-client/own-model-check'
import { describeForReader, descriptionLocale } from '#cloud-client/text-streams/reader-language'
import { createTextStreams } from '#cloud-client/text-streams/text-streams'
import { mediaModelsApi } from '#contracts/api/service'
import { textApi, textProvidersApi } from '#contracts/api/text-models'
import { failure, statusOf, type StatusError } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { customerModelName } from '#contracts/models/model-display'
import { OFFICIAL_PROVIDER_ID, type PublicTextModel } from '#contracts/models/text-models'
import { workspaceRequestHeaders } from '#contracts/workspace/workspace-request'
import { incomingRequestSignal } from '#runtime-core/http/http-incoming-requests'
import { readModelJson } from '#runtime-core/http/request-body'
import { withRequestSignal } from '#runtime-core/http/request-signal'
import { bodyStream } from '#runtime-core/http/response-body'
import type { Area } from '#runtime-core/http/routes'
import { assertWorkspaceRequest } from '#runtime-core/http/workspace-request'
import { pageRoutes } from '#runtime/api-routes'
import { type Route, type RouteCall, routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

type MediaModel = { modelId: string; [member: string]: unknown }

/** Lists of models, answers of text models, and the user's own text providers. */
export function createModelsArea({ cloud, textModels, textProviders }: RuntimeServices): Area {
  assertOwnTextModelRegistry()
  const streams = createTextStreams({
    connect: async choice => ({ settings: await textModels.settings(choice) }),
  })
  // Each request takes the signal that is current when it starts. An aborted controller stays
  // aborted, so a switch of accounts needs a new one.
  let signedIn = new AbortController()
  const switched = () => failure('账号已切换，本次模型请求已停止', 409)

  /** Work that ends with its client, and with the account that was signed in when it began. */
  async function whileSignedIn<Result>(
    { request, response }: RouteCall,
    work: (signal: AbortSignal) => Promise<Result>,
  ) {
    // Must come before the work starts: it fixes the account that the check at the end compares
    // with.
    const isSame = cloud.watchAccount()
    try {
      const signal = incomingRequestSignal(request, signedIn.signal)
      return await withRequestSignal(request, response, signal, work)
    } finally {
      // A throw in finally replaces both the result and any error of the work. After a switch the
      // client therefore gets the 409, even when the work had finished or had failed for another
      // reason.
      if (!isSame()) throw switched()
    }
  }

  async function ownTextModels(signal: AbortSignal): Promise<PublicTextModel[]> {
    if (!cloud.account) return []
    try {
      const { data } = (await cloud.json('/api/ai/models', { signal })) as { data: PublicTextModel[] }
      // The label is written after the spread, so the customer name wins over any label the cloud
      // sent.
      return data
        .filter(({ providerId }) => providerId === OFFICIAL_PROVIDER_ID)
        .map(model => ({ ...model, label: customerModelName(model.modelId) }))
    } catch (error) {
      // 409 is the status of a switched account, so it has to reach the caller and must not turn
      // into an empty list.
      if (statusOf(error) === 409) throw error
      return [] // the user's own providers work without the cloud
    }
  }

  /** The app's own models answer at the cloud service, which streams to the page through us. */
  async function forward({ response, url }: RouteCall, body: unknown, signal: AbortSignal) {
    // Read before the request goes out, so responseJson gets the revision the call began with,
    // even if it changes during the wait.
    const revision = cloud.authRevision
    const reply = await cloud.request(url.pathname + url.search, {
      method: 'POST',
      headers: workspaceRequestHeaders(),
      body,
      signal,
    })
    // Nothing has been written to the page yet, so a refusal can still become an ordinary answer
    // with its own status. After writeHead that is no longer possible.
    if (!reply.ok || !reply.body) return cloud.responseJson(reply, revision)
    response.writeHead(200, {
      'content-type': reply.headers.get('content-type') ?? 'application/json',
      'cache-control': 'no-store',
      'x-accel-buffering': 'no',
    })
    // The pipeline ends the response itself, slows the cloud's stream down when the page reads
    // slowly, and destroys both ends on an abort.
    await pipeline(bodyStream(reply), response, { signal })
  }

  // Puts the shared steps in front of a route: the workspace check before the body is read, then
  // the account watch, then the choice by providerId. The answer function is called only when a
  // providerId is set and isn't the official one.
  const generation =
    (answer: (call: RouteCall, body: JsonRecord, signal: AbortSignal) => Promise<unknown>): Route =>
    call => {
      assertWorkspaceRequest(call.request, call.helpers)
      return whileSignedIn(call, async signal => {
        const body = (await readModelJson(call.request, undefined, signal)) as JsonRecord
        // A missing, null or empty providerId counts as official, so a body with only a prompt and
        // a model goes to the cloud.
        const isOwn = !body.providerId || body.providerId === OFFICIAL_PROVIDER_ID
        return isOwn ? forward(call, body, signal) : answer(call, body, signal)
      })
    }

  return {
    handle: routeTable({
      'GET /api/ai/models': withCode(call =>
        whileSignedIn(call, async signal => {
          // neither list waits for the other, nor fails with it: the settings say what is wrong with the user's own
          const lists = [ownTextModels(signal), textProviders.models().catch(() => [])]
          // Promise.all keeps the order of the array, so the official models come first whichever
          // list arrives first. A 409 from ownTextModels still fails the whole answer.
          return { code: 200, message: 'ok', data: (await Promise.all(lists)).flat() }
        }),
      ),

      [`GET ${mediaModelsApi.list.path}`]: withCode(async call => {
        const { request, response, helpers } = call
        const locale = descriptionLocale(request)
        // the texts in the list follow the reader's language, and so does its tag
        const ending = `.${locale}"`
        const known = request.headers['if-none-match'] ?? ''
        // With the locale en, the page's tag "abc.en" turns back into the cloud's "abc". A tag
        // given out for another language doesn't have this ending and isn't passed on, so a list
        // in the wrong language is never confirmed as current.
        const cloudTag = known.endsWith(ending) ? known.slice(0, -ending.length) + '"' : ''
        const list = await whileSignedIn(call, signal =>
          cloud.jsonIfChanged(mediaModelsApi.list.path, cloudTag, { signal }),
        )
        // No list means that the cloud's copy is unchanged. The page's own tag goes back with its
        // language ending, and void leaves the route no value to send after the response has
        // ended.
        if (!list) return void response.writeHead(304, { etag: known, 'cache-control': 'no-store' }).end()
        const { data, ...envelope } = list.value as { data: MediaModel[] }
        const body = { ...envelope, data: data.map(model => describeForReader(model, locale)) }
        // The ending takes the place of the closing quote: "abc" becomes "abc.en". Without a tag
        // from the cloud none is sent.
        helpers.json(response, 200, body, list.etag ? { etag: list.etag.replace(/"$/, ending) } : {})
      }),

      'POST /api/ai/generate': withCode(
        generation(({ request, response }, payload, signal) =>
          streams.streamText(request, response, undefined, { payload, signal }),
        ),
      ),

      [`POST ${textApi.complete.path}`]: generation(async (_, body, signal) => {
        const choice = { providerId: String(body.providerId), modelId: String(body.model ?? body.modelId) }
        const prompt = String(body.prompt ?? '').trim()
        // Tested after trimming, so a prompt of spaces alone is refused before a provider is
        // called.
        if (!prompt) throw failure('请先输入内容')
        const systemPrompt = promptWithReferences(String(body.systemPrompt ?? ''), [])
        // Both spellings are accepted, the camel-case one first. With ?? a 0 is passed on as
        // given.
        const maxTokens = body.maxTokens ?? body.max_tokens
        return {
          ok: true,
          ...(await textModels.complete(choice, { prompt, systemPrompt, maxTokens }, signal)),
        }
      }),

      ...pageRoutes(textProvidersApi, {
        list: async () => ({ providers: await textProviders.list() }),
        change: async given =>
          given.operation === 'remove'
            ? textProviders.remove(given.id)
            : { provider: await textProviders.save(given) },
        models: (given, call) =>
          whileAsked(call, async signal => ({
            models: await textModels.listModels(await textProviders.connection(given), signal),
          })),
        test: (given, call) =>
          whileAsked(call, async signal => {
            const connection = await textProviders.connection(given)
            const { text } = await textModels.test(connection, String(given.modelId), signal)
            return { text }
          }),
      }),
    }),

    stop: streams.stop,
    // The order matters: the old controller is aborted with the 409 as its reason, then replaced.
    // The other way round, the running requests would go on and the new ones would start aborted.
    accountChanged() {
      signedIn.abort(switched())
      signedIn = new AbortController()
    },
  }
}

/**
 * Like whileSignedIn but without the account: a switch doesn't stop a check of the user's own
 * provider, only the end of the request does.
 */
const whileAsked = <Result>(
  { request, response }: RouteCall,
  work: (signal: AbortSignal) => Promise<Result>,
) => withRequestSignal(request, response, incomingRequestSignal(request), work)

/** These routes answer a failure as they answer everything: with a code and a message. */
const withCode =
  (route: Route): Route =>
  async call => {
    try {
      return await route(call)
    } catch (error) {
      const { status, message } = error as StatusError
      // Once the headers are out no second answer can be written, and an error without a status
      // isn't a refusal meant for the reader. Both go on to the caller.
      if (call.response.headersSent || !status) throw error
      call.helpers.json(call.response, status, { code: status, message })
    }
  }
