import { type ModelOAuthAccount, signInFailed } from '#cloud-client/sign-in/account'
import {
  type CatalogueModel,
  officialOAuthModels,
  publicOAuthModel,
  thinkingOfEfforts,
  tokenLimits,
} from '#cloud-client/sign-in/catalogue'
import { loginWithLoopback } from '#cloud-client/sign-in/flows/loopback-login'
import type { ModelSignInProvider } from '#cloud-client/sign-in/sign-in-provider'
import { askVendor, isText, tokenClaims } from '#cloud-client/sign-in/vendor-reply'
import { failure } from '#contracts/errors'
import { isRecord, recordOf, type JsonRecord } from '#contracts/json'
import type { AccountQuota } from '#contracts/models/model-sign-in'
import { textModelFailureCopy } from '#contracts/models/text-model-errors'
import { type ProviderModel, TEXT_MODEL_INPUTS } from '#contracts/models/text-models'
import { SIGN_IN_CLIENTS, VENDOR_ORIGINS } from '#contracts/models/vendor-addresses'
import type { ModelFetch } from '#runtime-core/model-transport'
import { libraryVendor } from './library-vendor.ts'

const API_URL = `${VENDOR_ORIGINS.chatGpt}/backend-api`
/** The vendor lists the models that a client of this version can use. */
const CLIENT_VERSION = '0.169.0'

export async function codexProvider(send: ModelFetch): Promise<ModelSignInProvider> {
  const library = await libraryVendor('codex', API_URL, send)
  return {
    ...library,
    async login(callbacks, method) {
      // the library's first question is for the method
      if (method === 'device_code')
        return library.login(
          {
            ...callbacks,
            prompt: async question => (question.type === 'select' ? method : callbacks.prompt(question)),
          },
          method,
        )
      const credential = await loginWithLoopback('codex', callbacks, send)
      const accountId = recordOf(
        tokenClaims(credential.access)[SIGN_IN_CLIENTS.codex.accountClaim],
      ).chatgpt_account_id
      if (!isText(accountId)) throw signInFailed()
      return { ...credential, accountId }
    },
    async listModels({ apiUrl }, authorized, signal) {
      const address = `${apiUrl.replace(/(\/codex)?\/?$/, '')}/codex/models?client_version=${CLIENT_VERSION}`
      const headers = { originator: 'codex_cli_rs', version: CLIENT_VERSION }
      const { ok, status, body } = await askVendor(authorized, address, { headers, signal })
      if (!ok) throw failure(textModelFailureCopy({ status }))
      return parseCodexModels(body, await officialOAuthModels('codex'))
    },
    send(url, init, { accountId }) {
      init.headers.set('chatgpt-account-id', String(accountId))
      return send(url, init)
    },
  }
}

export function parseCodexModels({ models, data }: JsonRecord, catalogue: readonly CatalogueModel[]) {
  const items = [models, data].find(Array.isArray)
  if (!items) throw failure('模型列表格式不受支持')
  return items.map(recordOf).map((item): ProviderModel => {
    const id = String(item.slug ?? item.id ?? '').trim()
    if (!id) throw failure('模型列表格式不受支持')
    const { input_modalities: inputs, supported_reasoning_levels: levels } = item
    const official = catalogue.find(model => model.id === id)
    const input = Array.isArray(inputs) ? TEXT_MODEL_INPUTS.filter(kind => inputs.includes(kind)) : []
    return {
      ...(official && publicOAuthModel(official)),
      id,
      label: isText(item.display_name) ? item.display_name : id,
      protocol: 'openai-codex-responses',
      available: true,
      ...tokenLimits(item.context_window, item.max_output_tokens),
      ...(input.length > 0 && { input }),
      ...(Array.isArray(levels) &&
        thinkingOfEfforts(levels.map(level => (isRecord(level) ? level.effort : level)))),
    }
  })
}

export const tellsUsage = ({ provider, apiUrl }: ModelOAuthAccount) =>
  provider === 'codex' && URL.parse(apiUrl)?.origin === VENDOR_ORIGINS.chatGpt

/** How much of its plan an account has used. */
export async function readCodexQuota(authorized: ModelFetch): Promise<AccountQuota> {
  const headers = { accept: 'application/json' }
  const { ok, status, body } = await askVendor(authorized, `${API_URL}/wham/usage`, { headers })
  if (!ok) throw failure(textModelFailureCopy({ status }))
  const { primary_window, secondary_window } = recordOf(body.rate_limit)
  const number = (value: unknown) => (Number.isFinite(value) ? (value as number) : undefined)
  const windows = [primary_window, secondary_window]
    .map(recordOf)
    .map(window => ({
      usedPercent: number(window.used_percent) ?? -1,
      windowSeconds: number(window.limit_window_seconds),
      resetsAt: number(window.reset_at),
    }))
    .filter(({ usedPercent }) => usedPercent >= 0 && usedPercent <= 100)
  return { checkedAt: Date.now(), windows }
}
