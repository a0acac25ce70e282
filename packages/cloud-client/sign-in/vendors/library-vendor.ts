import { libraryProviders, publicOAuthModel } from '#cloud-client/sign-in/catalogue'
import { AGENT_NAME, type ModelSignInProvider } from '#cloud-client/sign-in/sign-in-provider'
import { PROVIDER_PROTOCOLS } from '#contracts/models/text-models'
import type { ModelFetch } from '#runtime-core/model-transport'

/** A vendor as the model library knows it. */
export async function libraryVendor(
  id: keyof typeof libraryProviders,
  apiUrl: string,
  send: ModelFetch,
): Promise<ModelSignInProvider> {
  const provider = await libraryProviders[id]()
  const oauth = provider.auth.oauth!
  return {
    name: provider.name,
    apiUrl,
    configured: true,
    login: callbacks => oauth.login(callbacks, { agentName: AGENT_NAME }),
    refresh: (credential, signal) => oauth.refresh(credential, signal),
    toAuth: credential => oauth.toAuth(credential),
    async catalogue(credential) {
      const all = provider.getModels()
      return (provider.filterModels?.(all, credential) ?? all)
        .filter(({ api }) => PROVIDER_PROTOCOLS.some(protocol => protocol === api))
        .map(publicOAuthModel)
    },
    send: (url, init) => send(url, init),
  }
}
