import { textProvidersApi } from '#contracts/api/text-models'
import type { TextProvider } from '#contracts/models/text-models'
import { ask, createSharedRead } from '#renderer/requests'
import { workInScope } from '#renderer/scope'

const providers = createSharedRead(async () => (await ask(textProvidersApi.list)).providers)

/** The services for text models that the user has set up, as far as they are read. Views follow it. */
export const providerList = () => providers.current.value ?? []

export const loadProviders = (force = false) => providers.load({ force })

export const saveProvider = async (provider: Partial<TextProvider>) => (await change(provider)).provider!

export const requestRemoveProvider = (id: string) => change({ operation: 'remove', id })

/** The models that a service lists, for settings that need not be saved yet. */
export const listProviderModels = async (settings: Partial<TextProvider>) =>
  (await ask(textProvidersApi.models, settings)).models

export const testProvider = (settings: Partial<TextProvider> & { modelId: string }) =>
  ask(textProvidersApi.test, settings)

/** The list is read anew before the caller goes on. */
async function change(asked: Partial<TextProvider> & { operation?: 'remove' }) {
  const work = workInScope()
  const reply = await ask(textProvidersApi.change, asked)
  providers.outdate()
  await work.step(providers.load())
  return reply
}
