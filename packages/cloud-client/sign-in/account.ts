import type { OAuthCredential } from '@earendil-works/pi-ai'
import { failure } from '#contracts/errors'
import type { AccountQuota } from '#contracts/models/model-sign-in'
import type { OAuthProviderId, ProviderModel } from '#contracts/models/text-models'
import { SIGN_IN_CLIENTS } from '#contracts/models/vendor-addresses'

/** An account at a vendor of models. Only the main process ever holds one. */
export type ModelOAuthAccount = {
  id: string
  provider: OAuthProviderId
  /** Its tokens go nowhere but below this address. */
  apiUrl: string
  credential: OAuthCredential
  /** The cloud account that signed in; one from an older version may have none, and is then everybody's. */
  owner?: string
  loggedInAt?: number
  needsLogin?: boolean
  label?: string
  /** Where the vendor lists them for each account. */
  models?: ProviderModel[]
  /** What an older version called it, and providers still do. */
  legacyKey?: string
  quota?: AccountQuota
}

export const LEGACY_CODEX_KEY = 'quor-oauth:codex:'
const { tokenPrefix } = SIGN_IN_CLIENTS.anthropic

/** What providers and model clients hold in place of the account's token. */
export const referenceKey = ({ id, provider, legacyKey }: ModelOAuthAccount) =>
  legacyKey ?? `${provider === 'anthropic' ? tokenPrefix : ''}quor-oauth:model:${id}`

export const isReferenceKey = (key: string) => withoutPrefix(key).startsWith('quor-oauth:')

export const namesAccount = (key: string, { id, legacyKey }: ModelOAuthAccount) =>
  key === legacyKey || withoutPrefix(key) === `quor-oauth:model:${id}`

const withoutPrefix = (key: string) => (key.startsWith(tokenPrefix) ? key.slice(tokenPrefix.length) : key)

export const SIGN_IN_FAILED = 'OAuth 登录失败，请重试'
export const signInFailed = () => failure(SIGN_IN_FAILED)
export const noSuchAccount = () => failure('OAuth 账号不存在，请重新登录')
export const unsupportedSignIn = () => failure('OAuth 登录方式不受支持')
export const unreadableAccounts = () => failure('OAuth 账号无法读取，请重新登录')
