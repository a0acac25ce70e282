import { signInFailed, unsupportedSignIn } from '#cloud-client/sign-in/account'
import type {
  ModelSignInProvider,
  OAuthCredential,
  SignInCallbacks,
} from '#cloud-client/sign-in/sign-in-provider'
import { askVendor, isText } from '#cloud-client/sign-in/vendor-reply'
import { failure, type StatusError } from '#contracts/errors'
import { isRecord, type JsonRecord } from '#contracts/json'
import { ACCOUNT_LABEL_LENGTH } from '#contracts/models/model-sign-in'
import { textModelFailureCopy } from '#contracts/models/text-model-errors'
import type { SignInSettings } from '#contracts/models/vendor-addresses'
import { pause } from '#contracts/pause'
import { webAddress } from '#contracts/web-address'
import type { ModelFetch } from '#runtime-core/model-transport'
import {
  workBuddyCredential,
  workBuddyIdentityHeaders,
  type WorkBuddyRegion,
} from './workbuddy-credential.ts'
import { workBuddyChatBody, workBuddyModels } from './workbuddy-models.ts'

const PLATFORMS = { 'workbuddy-cn': 'workbuddy', 'workbuddy-global': 'workbuddy-ai' }
const NOT_APPROVED_YET = 11217
const ACCOUNT_NOT_READY = 12151
const REFUSALS: unknown[] = [401, 10085, 12153]
const POLL_INTERVAL = 1500
const SIGN_IN_TIME = 600_000

const workBuddyAnonymousHeaders = {
  'X-No-Authorization': 'true',
  'X-No-User-Id': 'true',
  'X-No-Enterprise-Id': 'true',
  'X-No-Department-Info': 'true',
}

/** One region of WorkBuddy. The user approves on its page, while we ask whether they have. */
export function workBuddyProvider(
  region: WorkBuddyRegion,
  { workBuddyOrigins }: SignInSettings,
  send: ModelFetch,
): ModelSignInProvider {
  const origin = workBuddyOrigins[region]
  const platform = PLATFORMS[region]
  const credentialOf = (data: JsonRecord, previous?: OAuthCredential) =>
    workBuddyCredential(data, { region, globalOrigin: workBuddyOrigins['workbuddy-global'], previous })

  async function workBuddyRequest(
    method: 'GET' | 'POST',
    path: string,
    headers: Record<string, string>,
    signal: AbortSignal,
  ) {
    if (!origin) throw unsupportedSignIn()
    const content = method === 'POST' && {
      body: '{}',
      headers: { ...headers, 'content-type': 'application/json' },
    }
    const { ok, status, body } = await askVendor(send, origin + path, { method, headers, signal, ...content })
    if (!ok) throw serviceFailure(status)
    return body
  }

  async function loginWorkBuddy({ signal, notify }: SignInCallbacks) {
    const begin = `/v2/plugin/auth/state?platform=${platform}`
    const { state, authUrl } = unwrapWorkBuddyReply(
      await workBuddyRequest('POST', begin, workBuddyAnonymousHeaders, signal),
    )
    const page = webAddress(String(authUrl))
    if (!isText(state) || !page || page.origin + page.pathname !== `${origin}/login`) throw signInFailed()
    if (page.searchParams.get('state') !== state || page.searchParams.get('platform') !== platform)
      throw signInFailed()
    notify({ type: 'auth_url', url: page.href })

    const deadline = Date.now() + SIGN_IN_TIME
    const ask = (path: string, headers: Record<string, string>) =>
      workBuddyRequest('GET', `${path}?${new URLSearchParams({ state })}`, headers, signal)
    async function until(read: () => Promise<JsonRecord | false>) {
      for (; Date.now() < deadline; await pause(POLL_INTERVAL, signal)) {
        const data = await read()
        if (data) return data
      }
      throw signInFailed()
    }

    const tokens = await until(async () => {
      const reply = await ask('/v2/plugin/auth/token', workBuddyAnonymousHeaders)
      const data = reply.code !== NOT_APPROVED_YET && unwrapWorkBuddyReply(reply)
      return data && Boolean(data.accessToken ?? data.access_token) && data
    })
    const credential = credentialOf(tokens)

    let refusals = 0
    const { uid, enterpriseId, nickname, email } = await until(async () => {
      const reply = await ask('/v2/plugin/login/account', workBuddyIdentityHeaders(credential)).catch(
        (error: StatusError) => {
          // a token this new may not have reached all of the service
          if (![401, 403].includes(error.status) || refusals++) throw error
        },
      )
      return reply ? reply.code !== ACCOUNT_NOT_READY && unwrapWorkBuddyReply(reply) : false
    })
    if (!['string', 'number'].includes(typeof uid) || !String(uid).trim()) throw signInFailed()
    return {
      ...credential,
      uid: String(uid),
      enterpriseId: isText(enterpriseId) ? enterpriseId : '',
      label: String(nickname || email || 'WorkBuddy').slice(0, ACCOUNT_LABEL_LENGTH),
    }
  }

  async function fetchWorkBuddyModels(credential: OAuthCredential, signal: AbortSignal) {
    const reply = await workBuddyRequest(
      'GET',
      '/console/enterprises/personal/models',
      workBuddyIdentityHeaders(credential),
      signal,
    )
    return workBuddyModels(unwrapWorkBuddyReply(reply))
  }

  return {
    name: 'WorkBuddy',
    apiUrl: `${origin}/v2`,
    configured: Boolean(origin),
    login: loginWorkBuddy,
    async refresh(credential, signal) {
      if (!credential.refresh) throw serviceFailure(401)
      const headers = {
        ...workBuddyIdentityHeaders(credential),
        'X-Refresh-Token': credential.refresh,
        'X-Auth-Refresh-Source': 'plugin',
      }
      const reply = await workBuddyRequest('POST', '/v2/plugin/auth/token/refresh', headers, signal)
      return credentialOf(unwrapWorkBuddyReply(reply), credential)
    },
    toAuth: async ({ access }) => ({ apiKey: access }),
    catalogue: async () => [],
    listModels: ({ credential }, _, signal) => fetchWorkBuddyModels(credential, signal),
    welcome: async ({ credential, label, models }, signal) => ({
      label: label || String(credential.label),
      // the list can be read again later
      models: await fetchWorkBuddyModels(credential, signal).catch(() => models),
    }),
    async send(url, init, credential) {
      const headers = {
        ...workBuddyIdentityHeaders(credential),
        'content-type': 'application/json',
        accept: 'text/event-stream',
        'X-Product': 'SaaS',
        'X-Agent-Intent': 'craft',
        'X-Request-ID': crypto.randomUUID(),
      }
      return send(url, { ...init, headers, body: JSON.stringify(workBuddyChatBody(url, init)) })
    },
  }
}

function unwrapWorkBuddyReply({ code, data }: JsonRecord) {
  if ((code === 0 || code === 200) && isRecord(data)) return data
  throw serviceFailure(REFUSALS.includes(code) ? 401 : 502)
}

const serviceFailure = (status: number) =>
  failure(textModelFailureCopy({ status }), status, status === 401 ? { code: 'invalid_token' } : {})
