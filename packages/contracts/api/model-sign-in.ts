import type { ModelAccountSummary, ModelOAuthFlowState } from '#contracts/models/model-sign-in'
import { optionalText, post, text } from './endpoint.ts'

const STEPS = '/api/desktop/model-oauth'
const account = { providerKey: text }

/** Sign-ins at the vendors of text models, and the accounts there. */
export const modelSignInApi = {
  /** `replaceKey` names the account that the new one stands in for. */
  start: post(`${STEPS}/start`, {
    provider: text,
    method: optionalText,
    replaceKey: text,
  }).gives<ModelOAuthFlowState>(),
  poll: post(`${STEPS}/poll`, { requestId: text }).gives<ModelOAuthFlowState>(),
  input: post(`${STEPS}/input`, { requestId: text, promptId: text, value: text }).gives(),
  cancel: post(`${STEPS}/cancel`, { requestId: text }).gives(),

  /** `configured` is false when this build lacks a setting that the vendor's sign-in needs. */
  accounts: post(`${STEPS}/accounts`, { provider: text }).gives<{
    accounts: ModelAccountSummary[]
    configured: boolean
  }>(),
  labelAccount: post(`${STEPS}/label-account`, { ...account, label: text }).gives(),
  removeAccount: post(`${STEPS}/remove-account`, account).gives(),
  setDefaultAccount: post(`${STEPS}/default-account`, account).gives(),
  /** Reads the account's quota anew; the list of accounts then has it. */
  readUsage: post(`${STEPS}/account-usage`, account).gives(),
}
