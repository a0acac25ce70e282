import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import type { ProviderModel, PublicTextProvider, TextProvider } from '#contracts/models/text-models'
import { workspaceFetchJson, createSharedRead } from '#renderer/requests'
import { workInScope } from '#renderer/scope'

const ROUTE = '/api/imagine/providers'

const providers = createSharedRead(async () => {
  const reply = await workspaceFetchJson(ROUTE)
  if (!Array.isArray(reply.providers)) throw failure('供应商列表格式无效，请重试', 502)
  return reply.providers as PublicTextProvider[]
})

/** The services for text models that the user has set up, as far as they are read. Views follow it. */
export const providerList = () => providers.current.value ?? []

export const loadProviders = (force = false) => providers.load({ force })

export async function saveProvider(provider: Partial<TextProvider>) {
  const reply = await change(provider)
  return reply.provider as PublicTextProvider
}

export const requestRemoveProvider = (id: string) => change({ operation: 'remove', id })

/** The models that a service lists, for settings that need not be saved yet. */
export async function listProviderModels(settings: Partial<TextProvider>) {
  const { models } = await post(`${ROUTE}/models`, settings)
  if (!Array.isArray(models)) throw failure('模型列表格式不受支持', 502)
  return models as ProviderModel[]
}

export const testProvider = (settings: Partial<TextProvider> & { modelId: string }) =>
  post(`${ROUTE}/test`, settings)

/** The list is read anew before the caller goes on. */
async function change(body: object): Promise<JsonRecord> {
  const work = workInScope()
  const reply = await post(ROUTE, body)
  providers.outdate()
  await work.step(providers.load())
  return reply
}

const post = (address: string, body: object) =>
  workspaceFetchJson(address, { method: 'POST', body: JSON.stringify(body) })
