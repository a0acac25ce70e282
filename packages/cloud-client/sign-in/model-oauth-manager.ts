import { setTimeout as delay } from 'node:timers/promises'
import { OAUTH_PROVIDER_IDS } from '#contracts/models/text-models'
import type { SignInSettings } from '#contracts/models/vendor-addresses'
import type { ModelFetch } from '#runtime-core/model-transport'
import { type AccountRequests, createAccountRequests } from './account-requests.ts'
import { AccountStore, type AccountStoreOptions } from './account-store.ts'
import { noSuchAccount, signInFailed, unsupportedSignIn } from './account.ts'
import { SignInFlows } from './flows/sign-in-flows.ts'
import { type KeyUser, ModelAccounts } from './model-accounts.ts'
import { modelOAuthProviders } from './vendors/vendor-table.ts'

export type ModelOAuthOptions = AccountStoreOptions & {
  settings: SignInSettings
  requestFetch: ModelFetch
  /** The signed-in cloud account, whose the vendors' accounts are. */
  accountOwner(): string
}

type StartOptions = {
  method?: string
  /** The account that signs in again. */
  replaceKey?: string
  /** Aborts when nobody follows the sign-in any more. */
  watcher?: AbortSignal
}

/** How long a slow vendor may hold up the end of the app. */
const REFRESH_GRACE = 3000

/**
 * Sign-ins at vendors of models, their accounts, and the requests made with them. Tokens stay in here: all others
 * hold an account's reference key.
 */
export class ModelOAuthManager {
  readonly flows = new SignInFlows()
  readonly accounts: ModelAccounts
  readonly requests: AccountRequests
  readonly #store: AccountStore

  constructor({ settings, requestFetch, accountOwner, ...storage }: ModelOAuthOptions) {
    this.#store = new AccountStore(storage)
    this.accounts = new ModelAccounts(this.#store, modelOAuthProviders(settings, requestFetch), accountOwner)
    this.requests = createAccountRequests(this.accounts, requestFetch)
  }

  async start(provider: string, { method = 'browser', replaceKey = '', watcher }: StartOptions = {}) {
    const { id, vendor } = await this.#vendor(provider)
    if (!vendor.configured) throw unsupportedSignIn()
    if (id === 'codex' && method !== 'browser' && method !== 'device_code') throw signInFailed()
    await this.#store.readyForSignIn()
    if (replaceKey && (await this.accounts.find(replaceKey))?.provider !== id) throw noSuchAccount()
    return this.flows.start(async callbacks => {
      const credential = await vendor.login(callbacks, method)
      return this.accounts.publicAccount(
        await this.accounts.add(id, credential, replaceKey, callbacks.signal),
      )
    }, watcher)
  }

  /** A vendor's accounts, and whether more can be added. */
  async list(provider: string, users: KeyUser[]) {
    const { id, vendor } = await this.#vendor(provider)
    return { accounts: await this.accounts.listAccounts(id, users), configured: vendor.configured }
  }

  async stop() {
    this.flows.stop()
    // the vendor has spent the old tokens: leaving without the new ones would cost the user their sign-in
    await Promise.race([this.accounts.renewed(), delay(REFRESH_GRACE, undefined, { ref: false })])
    await this.#store.settled()
  }

  async #vendor(name: string) {
    const id = OAUTH_PROVIDER_IDS.find(known => known === name)
    if (!id) throw unsupportedSignIn()
    return { id, vendor: await this.accounts.vendors[id]() }
  }
}
