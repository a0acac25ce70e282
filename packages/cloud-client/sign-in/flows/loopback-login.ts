/*
 * Runs an authorization-code sign-in through the user's browser. A server on this machine is
 * opened first, since its port is part of the redirect address in the link that `notify` hands
 * out. The code then comes from the browser's visit or from text the user pastes, whichever
 * settles first, and is exchanged for a credential together with the proof key's verifier.
 */
import { randomBytes } from 'node:crypto'
import { signInFailed } from '#cloud-client/sign-in/account'
import { AGENT_NAME, type SignInCallbacks } from '#cloud-client/sign-in/sign-in-provider'
import { postTokenRequest, tokenCredential } from '#cloud-client/sign-in/vendor-reply'
import { SIGN_IN_CLIENTS } from '#contracts/models/vendor-addresses'
import { untilAborted } from '#contracts/until-aborted'
import type { ModelFetch } from '#runtime-core/model-transport'
import { createProofKey, openCallbackServer } from './callback-server.ts'
import { signInResultPage } from './result-page.ts'

const loopbackSignInClients = {
  codex: {
    ...SIGN_IN_CLIENTS.codex,
    ports: [1455], // the vendor sends the browser to no other
    path: '/auth/callback',
    query: {
      scope: 'openid profile email offline_access',
      id_token_add_organizations: 'true',
      codex_cli_simplified_flow: 'true',
      originator: AGENT_NAME,
    },
    expiryMargin: 0,
  },
  anthropic: {
    ...SIGN_IN_CLIENTS.anthropic,
    ports: [53692, 0],
    path: '/callback',
    query: {
      scope:
        'org:create_api_key user:profile user:inference user:sessions:claude_code user:mcp_servers user:file_upload',
      code: 'true',
    },
    expiryMargin: 300_000,
  },
}

/** A sign-in in the browser, which brings the code back; where it can't, the user pastes it. */
export async function loginWithLoopback(
  vendor: keyof typeof loopbackSignInClients,
  { signal, notify, prompt }: SignInCallbacks,
  send: ModelFetch,
) {
  signal.throwIfAborted()
  const { clientId, authorizeUrl, tokenUrl, ports, path, query, expiryMargin } = loopbackSignInClients[vendor]
  const { verifier, challenge } = createProofKey()
  const isAnthropic = vendor === 'anthropic'
  // Anthropic's flow uses the verifier as its state and sends it again with the token request;
  // Codex gets 32 random hex digits.
  const state = isAnthropic ? verifier : randomBytes(16).toString('hex')
  // made now, in the language of the request that began the sign-in
  const done = { status: 200, type: 'text/html', body: signInResultPage(true) }
  const failed = { status: 400, type: 'text/html', body: signInResultPage(false) }

  // `using` closes the server however the function ends, which frees the port for the next
  // attempt.
  using server = await openCallbackServer({
    ports,
    path,
    state,
    page: outcome => (outcome === 'code' ? done : failed),
  })
  // The abort may have come while the server was opening.
  signal.throwIfAborted()
  // Shared by the link and the token request, because OAuth wants the same redirect address in
  // both. With no port free it still names the first, and only pasting can bring the code.
  const client = { client_id: clientId, redirect_uri: `http://localhost:${server.port ?? ports[0]}${path}` }
  const search = new URLSearchParams({ ...client, response_type: 'code', state, ...challenge, ...query })
  notify({ type: 'auth_url', url: `${authorizeUrl}?${search}` })

  const question = new AbortController()
  const pasted = prompt({ type: 'manual_code', message: '', signal: question.signal }).then(text =>
    parsePastedAuthorization(text, client.redirect_uri, state),
  )
  // A failure settles the race as well, so a wrong paste or a refusal in the browser ends the
  // sign-in. Aborting `question` afterwards withdraws a prompt that is still open.
  const code = await untilAborted(Promise.race([server.code, pasted]), signal).finally(() => question.abort())

  const fields = {
    grant_type: 'authorization_code',
    ...client,
    code,
    code_verifier: verifier,
    ...(isAnthropic && { state }),
  }
  const { ok, body } = await postTokenRequest(send, tokenUrl, fields, { signal, json: isAnthropic })
  if (!ok) throw signInFailed()
  return tokenCredential(body, expiryMargin)
}

/** The code in what a user pasted: the browser's address, its query, "code#state", or the code alone. */
export function parsePastedAuthorization(pasted: string, redirect: string, state: string) {
  const text = pasted.trim()
  const [code, given] = text.length > 8192 ? [] : codeAndState(text, redirect)
  // A code pasted alone has no state and passes; a state that is given has to match. Empty or
  // overlong text leaves no code and fails.
  if (!code || (given ?? state) !== state) throw signInFailed()
  return code
}

function codeAndState(text: string, redirect: string): (string | null)[] {
  if (/^https?:\/\//i.test(text)) {
    const url = URL.parse(text)
    if (!url || url.origin + url.pathname !== redirect || url.searchParams.has('error')) return []
    // The empty string makes an address without a state fail, where a null would pass as not
    // given.
    return [url.searchParams.get('code'), url.searchParams.get('state') ?? '']
  }
  // "abc#xyz" gives code abc and state xyz; "code=abc&state=xyz" is read as a query below, with or
  // without a leading question mark.
  if (!text.includes('code=')) return text.split('#')
  const query = new URLSearchParams(text)
  return [query.get('code'), query.get('state')]
}
