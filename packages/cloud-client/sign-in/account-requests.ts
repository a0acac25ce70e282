import { failure, type StatusError } from '#contracts/errors'
import type { ModelFetch } from '#runtime-core/model-transport'
import { isReferenceKey, type ModelOAuthAccount, noSuchAccount } from './account.ts'
import { type RestorableProvider, restoreOAuthProvider } from './catalogue.ts'
import type { ModelAccounts } from './model-accounts.ts'
import { readCodexQuota, tellsUsage } from './vendors/codex.ts'

export type AccountRequests = ReturnType<typeof createAccountRequests>

const KEY_HEADERS = ['authorization', 'x-api-key', 'x-goog-api-key']

/** What can be done with an account once it is there. */
export function createAccountRequests(accounts: ModelAccounts, send: ModelFetch) {
  /** Sends a provider's request. A reference key in it gives way to its account's token, for that account's address only. */
  const fetch: ModelFetch = async (url, init) => {
    const headers = new Headers(init.headers)
    const key = KEY_HEADERS.map(name => headers.get(name)?.replace(/^Bearer /, '') ?? '').find(isReferenceKey)
    if (!key) return send(url, init)
    const account = await accounts.referencedAccount(key, init.signal ?? undefined)
    if (!account) throw noSuchAccount()
    if (!(url.origin + url.pathname).startsWith(new URL(account.apiUrl).href.replace(/\/?$/, '/')))
      throw failure('OAuth 账号与 API 地址不匹配，请重新登录')
    return sendAs(account)(url, init)
  }

  const sendAs =
    (account: ModelOAuthAccount): ModelFetch =>
    async (url, init) => {
      const vendor = await accounts.vendors[account.provider]()
      const auth = await vendor.toAuth(account.credential)
      const headers = new Headers(init.headers)
      for (const name of KEY_HEADERS) headers.delete(name)
      if (auth.apiKey) headers.set('authorization', `Bearer ${auth.apiKey}`)
      for (const [name, value] of Object.entries(auth.headers ?? {})) if (value) headers.set(name, value)
      const response = await vendor.send(url, { ...init, headers, redirect: 'manual' }, account.credential)
      if (response.status === 401 && !vendor.refusesVaguely) await accounts.markRefused(account)
      return response
    }

  /** The token of a Codex account, in which that vendor's client looks for the account's id. */
  async function resolveCodexKey(key: string) {
    const account = await accounts.find(key)
    return account?.provider === 'codex' ? account.credential.access : null
  }

  /** A provider with the address and the models of the account that it uses. Fails where that can't be used. */
  async function restoreProvider<Stored extends RestorableProvider>(provider: Stored): Promise<Stored> {
    const account = await accounts.find(provider.apiKey)
    if (!account) return restoreOAuthProvider(provider)
    const { oauthProvider, apiUrl, models } = await accounts.publicAccount(account)
    return restoreOAuthProvider({ ...provider, oauthProvider, apiUrl }, models)
  }

  /** Null for a key that is no account's. */
  async function models(key: string, signal: AbortSignal) {
    const account = await accounts.referencedAccount(key, signal)
    if (!account) return null
    const vendor = await accounts.vendors[account.provider]()
    if (!vendor.listModels) return (await accounts.publicAccount(account)).models
    const listed = await vendor
      .listModels(account, sendAs(account), signal)
      .catch(async (error: StatusError) => {
        if (error.status === 401) await accounts.markRefused(account)
        // the vendor's status isn't ours: a 401 would read as the end of the user's own session
        throw error.status ? failure(error.message) : error
      })
    await accounts.update(account, { models: listed })
    return listed
  }

  async function usage(key: string) {
    const account = await accounts.referencedAccount(key)
    if (!account || !tellsUsage(account)) return { supported: false }
    const quota = await readCodexQuota(sendAs(account))
    await accounts.update(account, { quota })
    return { supported: true, quota }
  }

  return { fetch, resolveCodexKey, restoreProvider, models, usage }
}
