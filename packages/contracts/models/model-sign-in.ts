import type { OAuthProviderId, ProviderModel } from './text-models.ts'

export const ACCOUNT_LABEL_LENGTH = 60

export type SignInMethod = 'browser' | 'device_code'

/** A question that a vendor's sign-in has for the user. */
export type SignInPrompt = {
  /** New for every question. */
  id: string
  type: 'select' | 'text' | 'secret' | 'manual_code'
  message: string
  options?: { id: string; label: string }[]
}

/** A sign-in at a vendor of models, as the page follows it. It ends with an account or with an error. */
export type ModelOAuthFlowState = {
  requestId: string
  pending: boolean
  /** The vendor's page that the user must open, and the code to type there. */
  verificationUri?: string
  userCode?: string
  /** Seconds between two questions for news. */
  interval?: number
  prompt?: SignInPrompt
  account?: PublicModelAccount
  error?: string
}

export type PublicModelAccount = {
  /** Stands in for the account wherever an API key would; it is worth nothing outside this app. */
  providerKey: string
  apiUrl: string
  oauthProvider: OAuthProviderId
  models: ProviderModel[]
}

export type QuotaWindow = { usedPercent: number; windowSeconds?: number; resetsAt?: number }
export type AccountQuota = { checkedAt: number; windows: QuotaWindow[] }

/** One row of the list of a vendor's accounts. */
export type ModelAccountSummary = {
  providerKey: string
  label: string
  apiUrl: string
  inUse: boolean
  /** The user's providers that use it. */
  providerIds: string[]
  loggedInAt?: number
  /** The vendor has refused it. */
  needsLogin: boolean
  isDefault: boolean
  quota?: AccountQuota
}
