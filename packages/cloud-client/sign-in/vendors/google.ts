import { randomBytes } from 'node:crypto'
import { SIGN_IN_FAILED, signInFailed } from '#cloud-client/sign-in/account'
import { once, publicOAuthModel } from '#cloud-client/sign-in/catalogue'
import {
  type CallbackOutcome,
  createProofKey,
  openCallbackServer,
} from '#cloud-client/sign-in/flows/callback-server'
import type {
  ModelSignInProvider,
  OAuthCredential,
  SignInCallbacks,
} from '#cloud-client/sign-in/sign-in-provider'
import { askVendor, isText, postTokenRequest, tokenCredential } from '#cloud-client/sign-in/vendor-reply'
import { failure } from '#contracts/errors'
import { recordOf } from '#contracts/json'
import { SIGN_IN_CLIENTS, type SignInSettings } from '#contracts/models/vendor-addresses'
import { untilAborted } from '#contracts/until-aborted'
import type { ModelFetch } from '#runtime-core/model-transport'
import { fetchGoogleCodeAssist } from './google-code-assist.ts'

const { authorizeUrl, tokenUrl, scopeBase } = SIGN_IN_CLIENTS.google
const SCOPES = ['cloud-platform', 'userinfo.email', 'userinfo.profile']
const PROJECT_FORM = /^[a-z][a-z0-9-]{4,61}[a-z0-9]$/

const kinds = {
  gemini: {
    name: 'Gemini Code Assist',
    path: '/oauth2callback',
    scopes: SCOPES,
    userAgent: 'GeminiCLI/0.66.0',
    ideType: 'IDE_UNSPECIFIED',
  },
  antigravity: {
    name: 'Antigravity',
    path: '/oauth-callback',
    scopes: [...SCOPES, 'cclog', 'experimentsandconfigs', 'aicode'],
    userAgent: 'antigravity/1.4.6',
    ideType: 'ANTIGRAVITY',
  },
}

const gemini = once(async () => (await import('@earendil-works/pi-ai/providers/google')).googleProvider())

/** Gemini models through a Google account, by way of its Code Assist service. */
export function googleCodeAssistProvider(
  kind: keyof typeof kinds,
  { googleOAuthClients, codeAssistOrigin }: SignInSettings,
  send: ModelFetch,
): ModelSignInProvider {
  const { name, path, scopes, userAgent, ideType } = kinds[kind]
  const { id: client_id, secret: client_secret } = googleOAuthClients[kind]
  const apiUrl = `${codeAssistOrigin}/v1internal`

  async function login(callbacks: SignInCallbacks) {
    const { signal, notify } = callbacks
    const state = randomBytes(24).toString('base64url')
    const { verifier, challenge } = createProofKey()
    using server = await openCallbackServer({ ports: [0], path, state, page })
    if (!server.port) throw signInFailed()
    const redirect_uri = `http://127.0.0.1:${server.port}${path}`
    const search = new URLSearchParams({
      client_id,
      redirect_uri,
      response_type: 'code',
      scope: ['openid', ...scopes.map(scope => scopeBase + scope)].join(' '),
      state,
      ...challenge,
      access_type: 'offline',
      prompt: 'select_account consent',
    })
    notify({ type: 'auth_url', url: `${authorizeUrl}?${search}` })

    const code = await untilAborted(server.code, signal)
    const grant = { grant_type: 'authorization_code', code, redirect_uri, code_verifier: verifier }
    const credential = await exchangeGoogleToken(grant, signal)
    return { ...credential, projectId: await loadCodeAssistProject(credential, callbacks) }
  }

  async function exchangeGoogleToken(grant: Record<string, string>, signal: AbortSignal) {
    const { ok, status, body } = await postTokenRequest(
      send,
      tokenUrl,
      { client_id, client_secret, ...grant },
      { signal },
    )
    if (!ok) throw failure(SIGN_IN_FAILED, status, { code: String(body.error) })
    return tokenCredential({ refresh_token: grant.refresh_token, expires_in: 3600, ...body })
  }

  /** Accounts with a licence of their company have to name the project that holds it. */
  async function loadCodeAssistProject({ access }: OAuthCredential, { signal, prompt }: SignInCallbacks) {
    async function attempt(named?: string) {
      const metadata = { ideType, platform: 'PLATFORM_UNSPECIFIED', pluginType: 'GEMINI', duetProject: named }
      const { ok, body } = await askVendor(send, `${apiUrl}:loadCodeAssist`, {
        method: 'POST',
        headers: {
          authorization: `Bearer ${access}`,
          'content-type': 'application/json',
          'user-agent': userAgent,
        },
        body: JSON.stringify({ cloudaicompanionProject: named, metadata }),
        signal,
      })
      if (!ok) throw signInFailed()
      const { currentTier, cloudaicompanionProject: project } = body
      return currentTier ? [project, recordOf(project).id, named].find(isText) : undefined
    }

    const own = await attempt()
    if (own) return own
    const named = (
      await prompt({ type: 'text', message: 'Google Cloud Project ID (Gemini Code Assist license required)' })
    ).trim()
    const project = PROJECT_FORM.test(named) && (await attempt(named))
    if (!project) throw signInFailed()
    return project
  }

  return {
    name,
    apiUrl,
    configured: Boolean(client_id && client_secret && codeAssistOrigin),
    login,
    async refresh(credential, signal) {
      const grant = { grant_type: 'refresh_token', refresh_token: credential.refresh }
      return { ...credential, ...(await exchangeGoogleToken(grant, signal)) }
    },
    toAuth: async ({ access }) => ({ apiKey: access }),
    catalogue: async () => (await gemini()).getModels().map(publicOAuthModel),
    send(url, init, { projectId }) {
      init.headers.set('user-agent', userAgent)
      return fetchGoogleCodeAssist(url, init, String(projectId), send)
    },
    refusesVaguely: true,
  }
}

const page = (outcome: CallbackOutcome) =>
  outcome === 'stranger'
    ? { status: 400, type: 'text/plain', body: 'Invalid authorization callback.' }
    : { status: 200, type: 'text/plain', body: 'You can close this page and return to Quorvex.' }
