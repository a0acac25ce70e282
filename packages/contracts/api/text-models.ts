import type { ProviderModel, PublicTextProvider, TextProvider } from '#contracts/models/text-models'
import { get, post } from './endpoint.ts'

const PROVIDERS = '/api/imagine/providers'

/** Settings that need not be saved yet: what they leave open comes from the stored provider of the same id. */
type TriedProvider = Partial<TextProvider>

/** The services for text models that the user has set up. */
export const textProvidersApi = {
  list: get(PROVIDERS).gives<{ providers: PublicTextProvider[] }>(),
  /** Saves one, or removes it by its id. */
  change: post(PROVIDERS)
    .takes<Partial<TextProvider> & { operation?: 'remove' }>()
    .gives<{ provider?: PublicTextProvider; id?: string }>(),
  /** What the service itself lists. */
  models: post(`${PROVIDERS}/models`).takes<TriedProvider>().gives<{ models: ProviderModel[] }>(),
  test: post(`${PROVIDERS}/test`).takes<TriedProvider & { modelId: string }>().gives<{ text: string }>(),
}

/** One answer of a text model; the app's own where no provider is named. */
export const textApi = {
  complete: post('/api/imagine/text').takes<{ model: string; prompt: string }>().gives<{ text: string }>(),
}
