import { failure, StatusError } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { TEXT_MODEL_FAILURES, textModelFailureCopy } from '#contracts/models/text-model-errors'
import { customTextModel, hasUnknownOutputLimit } from '#contracts/models/text-model-registry'
import { OFFICIAL_PROVIDER_ID, type ProviderModel, type TextProvider } from '#contracts/models/text-models'
import type { AgentModelOptions } from './agent-model.ts'
import type { CloudGateway } from './cloud-gateway.ts'
import { completeWithGoogle } from './google-completion.ts'
import { providerRequestBaseUrl } from './provider-address.ts'
import { createProviderFetch } from './provider-fetch.ts'
import { fetchProviderModels } from './provider-models.ts'
import type { ProviderConnection } from './provider-record.ts'
import { createOwnModelFetch } from './own-model-fetch.ts'
import { createServiceModels } from './service-models.ts'
import type { AccountRequests } from './sign-in/account-requests.ts'
import { isReferenceKey } from './sign-in/account.ts'
import type { TextProviders } from './text-providers.ts'

/** A text model as pickers name it; without a provider it's one of the app's own. */
export type TextModelChoice = { providerId?: string; modelId: string }

export type TextRequest = {
  prompt: string
  systemPrompt?: string
  /** In tokens. */
  maxTokens?: unknown
}

const COMPLETION_TIMEOUT = 600_000

/** Every text model that the user can choose: the app's own at the cloud service, and those of their providers. */
export class TextModels {
  readonly #cloud: CloudGateway
  readonly #providers: TextProviders
  readonly #accounts: AccountRequests
  readonly #fetch: typeof fetch
  readonly #ownModels: ReturnType<typeof createServiceModels>

  constructor(cloud: CloudGateway, providers: TextProviders, accounts: AccountRequests) {
    this.#cloud = cloud
    this.#ownModels = createServiceModels(cloud)
    this.#providers = providers
    this.#accounts = accounts
    this.#fetch = createProviderFetch(accounts.fetch)
  }

  /** What `createAgentModel` needs to open the model. The limit is for a model that has none of its own. */
  async settings(
    { providerId, modelId }: TextModelChoice,
    maxOutputTokens?: number,
  ): Promise<AgentModelOptions> {
    if (!providerId || providerId === OFFICIAL_PROVIDER_ID) return this.#ownSettings(modelId)
    const provider = await this.#providers.find(providerId)
    if (!provider) throw failure('供应商不存在，请在设置 → 文本模型里重新添加')
    if (!provider.apiKey) throw failure(TEXT_MODEL_FAILURES.account)
    return this.#providerSettings(provider, modelId, maxOutputTokens)
  }

  /** The app's own models, whose ids the service may add to. */
  own() {
    return this.#ownModels.list()
  }

  /** One text in, one text out. */
  async complete(choice: TextModelChoice, request: TextRequest, signal: AbortSignal) {
    const maxTokens = readLength(request.maxTokens)
    return complete(await this.settings(choice, maxTokens), request, signal, { maxTokens })
  }

  /** The models that a service offers under settings which may not be saved yet. */
  listModels(connection: ProviderConnection, signal: AbortSignal): Promise<ProviderModel[]> {
    return this.#accounts
      .models(connection.apiKey, signal)
      .then(models => models ?? fetchProviderModels(connection, { fetchImpl: this.#fetch, signal }))
      .catch(error => failedTrial(error, signal))
  }

  /** Fails unless the model answers when it is asked as the chat asks. */
  async test(connection: ProviderConnection, modelId: string, signal: AbortSignal) {
    const settings = await this.#providerSettings({ id: 'test', ...connection }, modelId)
    return complete(settings, { prompt: 'Reply with OK.' }, signal, { asChat: true }).catch(error =>
      failedTrial(error, signal),
    )
  }

  async #providerSettings(
    provider: ProviderConnection & Pick<TextProvider, 'id'>,
    modelId: string,
    maxOutputTokens?: number,
  ) {
    const model = provider.models.find(({ id }) => id === modelId)
    if (!model) throw failure('所选模型不在该供应商的模型列表里，请重新选择')
    const modelEntry = customTextModel(provider, model, { maxOutputTokens })
    return {
      providerId: provider.id,
      modelId,
      modelEntry,
      baseUrl: providerRequestBaseUrl({ ...provider, protocol: modelEntry.protocol }),
      apiKey: provider.apiKey,
      fetchImpl: this.#fetch,
      ...(modelEntry.protocol === 'openai-codex-responses' &&
        (await this.#resolveCodexAuth(provider.apiKey))),
    }
  }

  /** This client reads the account's id from its key, so it gets the token. Its requests carry the reference again. */
  async #resolveCodexAuth(key: string) {
    const token = await this.#accounts.resolveCodexKey(key)
    const fetchImpl: typeof fetch = (input, init) => {
      const headers = new Headers(init?.headers)
      headers.set('authorization', `Bearer ${key}`)
      return this.#fetch(input, { ...init, headers })
    }
    return token ? { apiKey: token, fetchImpl } : undefined
  }

  async #ownSettings(modelId: string): Promise<AgentModelOptions> {
    const modelEntry = await this.#ownModels.find(modelId)
    if (!modelEntry) throw failure('不支持的文本模型')
    const baseUrl = `${this.#cloud.origin}/api/imagine/desktop/model`
    return { modelId, modelEntry, baseUrl, apiKey: 'session', fetchImpl: createOwnModelFetch(this.#cloud) }
  }
}

async function complete(
  settings: AgentModelOptions,
  request: TextRequest,
  caller: AbortSignal,
  { maxTokens, asChat }: { maxTokens?: number; asChat?: boolean } = {},
) {
  const { createAgentModel } = await import('./agent-model.ts') // with its library, which the start needn't wait for
  const { runtime, model, registered } = createAgentModel(settings)
  const { maxOutputTokens } = registered
  if (maxTokens && maxTokens > maxOutputTokens && !hasUnknownOutputLimit(registered))
    throw failure(msg`当前模型输出上限是 ${maxOutputTokens}`)
  const signal = AbortSignal.any([caller, AbortSignal.timeout(COMPLETION_TIMEOUT)])

  async function completeWithLibrary() {
    const messages = [{ role: 'user' as const, content: request.prompt, timestamp: Date.now() }]
    const context = { systemPrompt: request.systemPrompt, messages }
    const answer = await runtime.completeSimple(model, context, { signal, maxRetries: 0, maxTokens })
    signal.throwIfAborted()
    if (answer.stopReason === 'error' || answer.stopReason === 'aborted')
      throw failure(textModelFailureCopy(answer.errorMessage), 502)
    return {
      text: answer.content.map(part => (part.type === 'text' ? part.text : '')).join(''),
      usage: answer.usage,
    }
  }

  // a signed-in account has a reference in place of a key, and goes the library's way
  const hasGoogleKey = registered.protocol === 'google-generative-ai' && !isReferenceKey(settings.apiKey)
  const { text, usage } = await (hasGoogleKey && !asChat
    ? completeWithGoogle(settings, { ...request, maxTokens }, signal)
    : completeWithLibrary())
  if (!text) throw failure('文本模型没有返回内容', 502)
  return { text, model: registered.id, provider: registered.provider, usage }
}

/** Whoever tries out settings has no answer to go on with: a failure that says no more than that points at them. */
function failedTrial(error: unknown, signal: AbortSignal): never {
  signal.throwIfAborted()
  if (error instanceof StatusError && error.message !== TEXT_MODEL_FAILURES.other) throw error
  throw failure(TEXT_MODEL_FAILURES.endpoint, error instanceof StatusError ? error.status : 502)
}

function readLength(value: unknown) {
  if (value === undefined || value === null || value === '') return undefined
  const length = Math.floor(Number(value))
  if (!(length > 0 && Number.isFinite(length))) throw failure('输出长度必须是正数')
  return length
}
