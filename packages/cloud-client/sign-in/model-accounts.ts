import { failure } from '#contracts/errors'
import {
  ACCOUNT_LABEL_LENGTH,
  type ModelAccountSummary,
  type PublicModelAccount,
} from '#contracts/models/model-sign-in'
import { TEXT_MODEL_FAILURES, textModelFailureCopy } from '#contracts/models/text-model-errors'
import type { OAuthProviderId } from '#contracts/models/text-models'
import { untilAborted } from '#contracts/until-aborted'
import { SingleFlight } from '#runtime-core/single-flight'
import type { AccountStore } from './account-store.ts'
import {
  isReferenceKey,
  type ModelOAuthAccount,
  namesAccount,
  noSuchAccount,
  referenceKey,
} from './account.ts'
import type { ModelSignInProvider, OAuthCredential } from './sign-in-provider.ts'

export type Vendors = Record<OAuthProviderId, () => Promise<ModelSignInProvider>>

/** A provider of the user's, as far as it matters whether it uses an account. */
export type KeyUser = { id: string; apiKey: string }

/** A token with less time left is renewed before it is used. */
const LEAST_TIME_LEFT = 60_000
const REFRESH_TIMEOUT = 30_000
const REFUSED = /\b(?:401|invalid_grant|invalid_token|token_expired|unauthorized)\b/i

/** The accounts at vendors as the signed-in cloud account may see and use them. */
export class ModelAccounts {
  readonly vendors: Vendors
  readonly #store: AccountStore
  readonly #owner: () => string
  readonly #refreshes = new SingleFlight<void, OAuthCredential>()

  constructor(store: AccountStore, vendors: Vendors, owner: () => string) {
    this.vendors = vendors
    this.#store = store
    this.#owner = owner
  }

  /** The account that a key names, as it is stored; fails for that of another owner. */
  async find(key: string) {
    if (!isReferenceKey(key)) return undefined
    await this.#store.ready()
    const account = this.#store.accounts.values().find(stored => namesAccount(key, stored))
    if (account && !this.#isOwn(account)) throw noSuchAccount()
    return account
  }

  /** The account of a reference key, with a token that lasts for a request. All who find it too old share one refresh. */
  async referencedAccount(key: string, signal?: AbortSignal) {
    signal?.throwIfAborted()
    const account = await this.find(key)
    if (!account || account.credential.expires - Date.now() > LEAST_TIME_LEFT) return account
    const { credential } = account
    const refresh = this.#refreshes.run(credential, () => this.#refresh(account))
    await untilAborted(refresh, signal)
    return this.find(key)
  }

  async #refresh(account: ModelOAuthAccount) {
    const vendor = await this.vendors[account.provider]()
    // on a signal of its own: the old tokens are spent also when the caller leaves
    const credential = await vendor
      .refresh(account.credential, AbortSignal.timeout(REFRESH_TIMEOUT))
      .catch(async error => {
        const refused = REFUSED.test([error.code, error.status, error.message].join(' '))
        if (refused) await this.markRefused(account)
        // without its cause, which may quote tokens
        throw failure(refused ? TEXT_MODEL_FAILURES.account : textModelFailureCopy(error))
      })
    await this.update(account, { credential, needsLogin: false })
  }

  /** Once the refreshes that are under way have ended, well or not. */
  renewed() {
    return this.#refreshes.settled()
  }

  markRefused(account: ModelOAuthAccount) {
    return this.update(account, { needsLogin: true })
  }

  /** Stores what was learnt with an account's credential, unless the account is gone or has another by now. */
  async update({ id, credential }: ModelOAuthAccount, learnt: Partial<ModelOAuthAccount>) {
    const stored = this.#store.accounts.get(id)
    if (stored?.credential !== credential) return
    this.#store.accounts.set(id, { ...stored, ...learnt })
    await this.#store.save()
  }

  /** Keeps what a sign-in has brought. In the place of `replaceKey`'s account, so that its providers go on working. */
  async add(provider: OAuthProviderId, credential: OAuthCredential, replaceKey: string, signal: AbortSignal) {
    const vendor = await this.vendors[provider]()
    const { baseUrl = vendor.apiUrl } = await vendor.toAuth(credential)
    const replaced = await this.find(replaceKey)
    const account: ModelOAuthAccount = {
      ...replaced,
      id: replaced?.id ?? crypto.randomUUID(),
      provider,
      apiUrl: baseUrl,
      credential,
      owner: this.#owner(),
      loggedInAt: Date.now(),
      needsLogin: false,
    }
    Object.assign(account, await vendor.welcome?.(account, signal))
    signal.throwIfAborted()

    const { accounts, defaults } = this.#store
    const slot = this.#defaultSlot(provider)
    const becomesDefault = !defaults[slot]
    if (becomesDefault) defaults[slot] = referenceKey(account)
    accounts.set(account.id, account)
    await this.#store.save().catch(error => {
      if (becomesDefault) delete defaults[slot]
      if (replaced) accounts.set(account.id, replaced)
      else accounts.delete(account.id)
      throw error
    })
    return account
  }

  async publicAccount(account: ModelOAuthAccount): Promise<PublicModelAccount> {
    const { apiUrl, provider, credential } = account
    const models = account.models ?? (await (await this.vendors[provider]()).catalogue(credential))
    return { providerKey: referenceKey(account), apiUrl, oauthProvider: provider, models }
  }

  /** Another owner's account shows only while a provider uses it, so that the user sees why that one fails. */
  async listAccounts(provider: OAuthProviderId, users: KeyUser[]): Promise<ModelAccountSummary[]> {
    await this.#store.ready()
    const accounts = [...this.#store.accounts.values()].filter(account => account.provider === provider)
    const usersOf = (account: ModelOAuthAccount) =>
      users.filter(({ apiKey }) => namesAccount(apiKey, account))
    const { name } = await this.vendors[provider]()
    return accounts
      .filter(account => this.#isOwn(account) || usersOf(account).length)
      .map((account, index) => ({
        providerKey: referenceKey(account),
        label: account.label || `${name} ${index + 1}`,
        apiUrl: account.apiUrl,
        inUse: usersOf(account).length > 0,
        providerIds: usersOf(account).map(({ id }) => id),
        loggedInAt: account.loggedInAt,
        needsLogin: account.needsLogin === true,
        isDefault: this.#store.defaults[this.#defaultSlot(provider)] === referenceKey(account),
        quota: account.quota,
      }))
  }

  async setDefault(key: string) {
    const account = await this.find(key)
    if (!account) throw noSuchAccount()
    this.#store.defaults[this.#defaultSlot(account.provider)] = referenceKey(account)
    await this.#store.save()
  }

  async labelAccount(key: string, label: string) {
    const account = await this.find(key)
    if (account)
      await this.update(account, { label: label.slice(0, ACCOUNT_LABEL_LENGTH), owner: this.#owner() })
  }

  async removeAccount(key: string, users: KeyUser[]) {
    const account = await this.find(key)
    if (!account) return
    if (users.some(({ apiKey }) => namesAccount(apiKey, account)))
      throw failure('正在被配置使用，不能删除', 409)
    const { accounts, defaults } = this.#store
    accounts.delete(account.id)
    for (const [slot, chosen] of Object.entries(defaults))
      if (namesAccount(chosen, account)) delete defaults[slot]
    await this.#store.save()
  }

  #isOwn({ owner }: ModelOAuthAccount) {
    return !owner || owner === this.#owner()
  }

  #defaultSlot(provider: OAuthProviderId) {
    return `${this.#owner()}:${provider}`
  }
}
