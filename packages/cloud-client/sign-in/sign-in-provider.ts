import type { OAuthAuth, OAuthCredential, ProviderAuthInteraction } from '@earendil-works/pi-ai'
import type { ProviderModel } from '#contracts/models/text-models'
import type { ModelFetch } from '#runtime-core/model-transport'
import type { ModelOAuthAccount } from './account.ts'

export type { OAuthCredential }

/** How a sign-in talks to the user, and hears that they have given up. */
export type SignInCallbacks = ProviderAuthInteraction

/** All in which one vendor differs from another. */
export type ModelSignInProvider = Pick<OAuthAuth, 'refresh' | 'toAuth'> & {
  name: string
  /** Where an account's requests go, unless its sign-in names another address. */
  apiUrl: string
  /** Whether the settings that it needs were given. */
  configured: boolean
  login(callbacks: SignInCallbacks, method: string): Promise<OAuthCredential>
  /** The models that can be used with a credential, without asking anybody. */
  catalogue(credential: OAuthCredential): Promise<ProviderModel[]>
  /** Asks the vendor for an account's models. `send` puts the account's token into a request. */
  listModels?(account: ModelOAuthAccount, send: ModelFetch, signal: AbortSignal): Promise<ProviderModel[]>
  /** What a new account gets from the vendor right after its sign-in. */
  welcome?(account: ModelOAuthAccount, signal: AbortSignal): Promise<Partial<ModelOAuthAccount>>
  /** Sends a model's request that already carries the token, with what else the vendor wants. */
  send(url: URL, init: AuthorizedRequest, credential: OAuthCredential): Promise<Response>
  /** Its 401 may be about something other than the account. */
  refusesVaguely?: boolean
}

export type AuthorizedRequest = RequestInit & { headers: Headers }

export const AGENT_NAME = 'Quorvex'
