/*
 * Handles the authorization step of OAuth for both methods: a GET has the app's window vouch for
 * the browser and shows the consent page, and the POST of that page turns the decision into a code
 * or a refusal. The two are tied together by a session, found through a cookie and bound to the
 * account and the client's request. Faults are sorted out first, since they decide whether the
 * browser may be sent back to the client at all.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { LRUCache } from 'lru-cache'
import { msg } from '#contracts/i18n/message'
import { withRequestSignal } from '#runtime-core/http/request-signal'
import { translate } from '#runtime-core/translation'
import type { OAuthOptions } from './oauth-options.ts'
import { sendConsentPage, sendNotice } from './oauth-pages.ts'
import { fieldsOf, oauthError, readForm } from './oauth-request.ts'
import { LIFETIME_SECONDS, type OAuthStore, randomText } from './oauth-store.ts'

const COOKIE = 'quor_oauth_session'
const SCOPE = 'mcp'

/** The app's window vouches for a browser; that browser may then consent once, to what the window was shown. */
export function createAuthorization(
  { account, isEnabled, vouchFor }: OAuthOptions,
  store: OAuthStore,
  resource: string,
) {
  // A session lives as long as a code does. Beyond 100 the least recently used is dropped, and its
  // form then ends in the 403 below.
  const sessions = new LRUCache<string, { subject: string; csrf: string }>({
    max: 100,
    ttl: LIFETIME_SECONDS.code * 1000,
  })

  return async function authorizeOAuthRequest(request: IncomingMessage, response: ServerResponse, url: URL) {
    const isPost = request.method === 'POST'
    // On a POST the form's fields win over those of the same name in the query.
    const fields = { ...fieldsOf(url.searchParams), ...(isPost && (await readForm(request))) }
    const { client_id = '', redirect_uri = '', code_challenge = '', state } = fields
    const client = await store.client(client_id)
    const isTrusted = client?.redirectUris.includes(redirect_uri) ?? false

    // Parameters that the redirect address already has are kept unless the answer has the same
    // name. `state` goes back unchanged if the client gave one.
    function sendBack(answer: Record<string, string>) {
      const target = new URL(redirect_uri)
      for (const [name, value] of Object.entries({ ...answer, ...(state && { state }) }))
        target.searchParams.set(name, value)
      response.writeHead(302, { location: target.href, 'cache-control': 'no-store' }).end()
    }

    const fault = faultOf(fields, isTrusted, resource)
    // An address not registered for this client gets a notice, not a redirect: the browser must
    // not be sent there. `isTrusted` is tested apart from the fault, as a wrong `response_type` is
    // found before the client is looked at.
    if (fault && !isTrusted) return sendNotice(response, 400, 'OAuth 授权请求无效', fault.message)
    if (fault) return sendBack({ error: String(fault.oauthCode), error_description: fault.message })
    const user_id = account()
    if (!user_id)
      return sendNotice(response, 401, '需要登录Quorvex', '请先在Quorvex中登录，再返回 Agent 重试授权。')

    // Another account, client, address or challenge makes another subject, so consent for one
    // request can't be used for the next. As JSON, the parts keep their borders.
    const subject = JSON.stringify([user_id, client_id, redirect_uri, code_challenge])
    const sessionId = new RegExp(`(?:^|; )${COOKIE}=([\\w-]+)`).exec(request.headers.cookie ?? '')?.[1] ?? ''
    const found = sessions.get(sessionId)
    let session = found?.subject === subject ? found : undefined

    if (isPost) {
      if (!session || fields.csrf !== session.csrf || !(await isEnabled()))
        return sendNotice(response, 403, '授权确认已失效', '请返回 Agent 重新发起授权。')
      // Dropped before the decision is read, so a denial uses it up too, and sending the form
      // again later gets the 403.
      sessions.delete(sessionId)
      if (fields.decision !== 'allow') return sendBack({ error: 'access_denied' })
      const scope = scopesOf(fields.scope).join(' ')
      return sendBack({
        code: await store.issueCode({ client_id, redirect_uri, code_challenge, scope, resource, user_id }),
      })
    }

    const name = client?.name ?? translate('未知客户端')
    // Reloading the page while the session lives shows it again with the same `csrf`, without
    // asking in the window a second time.
    if (!session) {
      const ask = (signal: AbortSignal) => vouchFor({ name, redirectUri: redirect_uri }, signal)
      if (!(await withRequestSignal(request, response, undefined, ask)))
        return sendBack({ error: 'access_denied' })
      const id = randomText()
      sessions.set(id, (session = { subject, csrf: randomText() }))
      response.setHeader(
        'set-cookie',
        `${COOKIE}=${id}; HttpOnly; SameSite=Strict; Path=/oauth/authorize; Max-Age=${LIFETIME_SECONDS.code}`,
      )
    }
    sendConsentPage(response, name, { ...fields, csrf: session.csrf })
  }
}

/**
 * No scope means the default. "mcp files" gives two entries, and the second makes `faultOf` refuse
 * the request.
 */
const scopesOf = (scope?: string) => (scope || SCOPE).split(/\s+/)

function faultOf(fields: Partial<Record<string, string>>, isTrusted: boolean, resource: string) {
  if (fields.response_type !== 'code')
    return oauthError('unsupported_response_type', '只支持 authorization code')
  if (!isTrusted) return oauthError('invalid_request', 'client_id 或 redirect_uri 无效')
  // The challenge must have 43 to 128 characters from letters, digits, `_`, `.`, `~` and `-`; the
  // `plain` method is refused.
  if (fields.code_challenge_method !== 'S256' || !/^[\w.~-]{43,128}$/.test(fields.code_challenge ?? ''))
    return oauthError('invalid_request', '必须使用 PKCE S256')
  if (scopesOf(fields.scope).some(scope => scope !== SCOPE))
    return oauthError('invalid_scope', msg`只支持 ${SCOPE} scope`)
  if (fields.resource && fields.resource !== resource)
    return oauthError('invalid_target', 'resource 与 MCP 地址不匹配')
}
