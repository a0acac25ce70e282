/*
 * Serves client registration, authorization, token exchange and the metadata that describes them,
 * from one table of routes. A client registers its redirect addresses, goes through the authorize
 * step, then posts the code with its PKCE verifier to get an access and a refresh token. The store
 * is shared by these steps and holds what one leaves for the next. Steps refuse a request by
 * throwing an error with an OAuth code, and handle is the one place that turns such errors into
 * JSON.
 */
import { hash } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { StatusError } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { readJsonRequest } from '#runtime-core/http/request-body'
import { createAuthorization } from './authorize.ts'
import type { OAuthOptions } from './oauth-options.ts'
import { MOST_BODY_BYTES, oauthError, readForm } from './oauth-request.ts'
import { createOAuthStore, LIFETIME_SECONDS, type OAuthGrant } from './oauth-store.ts'

type OAuthRoute = (request: IncomingMessage, response: ServerResponse, url: URL) => unknown

const RESOURCE_METADATA = '/.well-known/oauth-protected-resource'
const GRANT_TYPES = ['authorization_code', 'refresh_token']
const LONGEST_URI = 2000

/** An OAuth 2.1 authorization server for public clients, for agents that fetch a token by themselves. */
export function createMcpOAuth(options: OAuthOptions) {
  const { issuer } = options
  const resource = `${issuer}/mcp`
  const store = createOAuthStore(options.database)
  const authorize = createAuthorization(options, store, resource)

  /** Any website can post here, and needs no answer to fill the disk. */
  async function assertMayRegister({ headers }: IncomingMessage) {
    // A request without an Origin header, as programs outside a browser send it, counts as coming
    // from the issuer. The comparison is of whole strings, so the issuer must be a bare origin
    // without a path or a trailing slash.
    if ((headers.origin ?? issuer) !== issuer)
      throw oauthError('access_denied', '请求被拒绝，请刷新页面后重试', 403)
    if (!(await options.isEnabled())) throw oauthError('access_denied', 'MCP 已关闭，请在设置中开启', 403)
  }

  async function registerOAuthClient(request: IncomingMessage) {
    await assertMayRegister(request)
    const body = (await readJsonRequest(request, { maxBytes: MOST_BODY_BYTES }).catch(() => {
      throw oauthError('invalid_request', '请求体必须是 JSON')
    })) as JsonRecord
    // Anything but an array becomes an empty list, which the next check refuses together with
    // lists of more than 32.
    const uris = (Array.isArray(body.redirect_uris) ? body.redirect_uris : [])
      .map(uri => String(uri).trim())
      .filter(Boolean)
    if (!uris.length || uris.length > 32 || !uris.every(isAllowedRedirectUri))
      throw oauthError('invalid_client_metadata', 'redirect_uris 必须是 localhost、127.0.0.1 或 HTTPS 地址')
    if ((body.token_endpoint_auth_method ?? 'none') !== 'none')
      throw oauthError('invalid_client_metadata', '只支持公开客户端 PKCE')
    // A blank name is stored as null, and the fallback name appears just in the reply.
    const name =
      String(body.client_name ?? '')
        .trim()
        .slice(0, 160) || null
    return {
      client_id: await store.addClient(name, uris),
      client_name: name ?? 'Quorvex Agent',
      redirect_uris: uris,
      token_endpoint_auth_method: 'none',
      grant_types: GRANT_TYPES,
      response_types: ['code'],
    }
  }

  const accessFor = async (grant: OAuthGrant) => ({
    token_type: 'Bearer',
    access_token: await store.issueToken('access', grant),
    expires_in: LIFETIME_SECONDS.access,
    scope: grant.scope,
  })

  async function exchangeOAuthToken(request: IncomingMessage) {
    const { client_id, grant_type, code = '', code_verifier = '', ...form } = await readForm(request)
    if (!client_id || form.client_secret) throw oauthError('invalid_client', '只支持公开客户端')
    if (grant_type === 'refresh_token') {
      // Asking for the type refresh means that an access token sent here finds no row.
      const grant = await store.token('refresh', form.refresh_token ?? '')
      // This also covers a token that was not found: client_id is not empty at this point, so it
      // differs from undefined.
      if (grant?.client_id !== client_id) throw oauthError('invalid_grant', 'refresh_token 无效或已过期')
      return accessFor(grant)
    }
    if (grant_type !== 'authorization_code')
      throw oauthError('unsupported_grant_type', '只支持 authorization_code 和 refresh_token')
    const grant = await store.code(code)
    // The redirect address must be the same string that was stored with the code. Leaving it out
    // of the form fails too, as undefined equals no stored text.
    if (grant?.client_id !== client_id || grant.redirect_uri !== form.redirect_uri)
      throw oauthError('invalid_grant', '授权码无效或已过期')
    // This is the S256 method: the base64url SHA-256 of the verifier has to equal the challenge
    // stored with the code. It comes before useCode, so a wrong verifier does not spend the code.
    if (!code_verifier || hash('sha256', code_verifier, 'base64url') !== grant.code_challenge)
      throw oauthError('invalid_grant', 'PKCE 校验失败')
    // Two requests with the same code can both pass the checks above. The update in useCode lets
    // one of them through, so this must stay ahead of issuing tokens.
    if (!(await store.useCode(code))) throw oauthError('invalid_grant', '授权码已经使用')
    return { ...(await accessFor(grant)), refresh_token: await store.issueToken('refresh', grant) }
  }

  // One document answers at two paths, the bare well-known one and the one that has the resource's
  // own path, /mcp, appended.
  const resourceMetadata = published({
    resource,
    authorization_servers: [issuer],
    scopes_supported: ['mcp'],
    bearer_methods_supported: ['header'],
  })
  /** By path, and by method where that matters. */
  const routes: Record<string, OAuthRoute> = {
    [RESOURCE_METADATA]: resourceMetadata,
    [`${RESOURCE_METADATA}/mcp`]: resourceMetadata,
    '/.well-known/oauth-authorization-server': published({
      issuer,
      authorization_endpoint: `${issuer}/oauth/authorize`,
      token_endpoint: `${issuer}/oauth/token`,
      registration_endpoint: `${issuer}/oauth/register`,
      response_types_supported: ['code'],
      grant_types_supported: GRANT_TYPES,
      token_endpoint_auth_methods_supported: ['none'],
      code_challenge_methods_supported: ['S256'],
      scopes_supported: ['mcp'],
    }),
    'GET /oauth/authorize': authorize,
    'POST /oauth/authorize': authorize,
    'POST /oauth/register': async (request, response) =>
      sendJson(response, 201, await registerOAuthClient(request)),
    'POST /oauth/token': async (request, response) =>
      sendJson(response, 200, await exchangeOAuthToken(request)),
  }

  return {
    protectedResourceMetadata: issuer + RESOURCE_METADATA,
    // Looks at the path alone. Testing POST is enough, since the one GET route has a POST twin. A
    // path can be owned and still get false from handle, as with GET on /oauth/token.
    owns: (pathname: string) => pathname in routes || `POST ${pathname}` in routes,

    async isAccessToken(token: string) {
      // The grant must belong to the account of this moment, so a token stops counting while
      // another account is current.
      const grant = await store.token('access', token)
      return grant?.resource === resource && grant.user_id === options.account()
    },

    async handle(request: IncomingMessage, response: ServerResponse, url: URL) {
      // Routes keyed by path alone come first and answer whatever the method is.
      const route = routes[url.pathname] ?? routes[`${request.method} ${url.pathname}`]
      try {
        await route?.(request, response, url)
      } catch (error) {
        // Errors without an OAuth code are left to the caller, which then still has to answer the
        // request.
        if (!(error instanceof StatusError && error.oauthCode)) throw error
        sendJson(response, error.status, { error: error.oauthCode, error_description: error.message })
      }
      return route !== undefined
    },
  }
}

function isAllowedRedirectUri(uri: string) {
  const url = uri.length <= LONGEST_URI && URL.parse(uri)
  // The raw text is searched for the hash sign because a bare one at the end leaves url.hash empty
  // and would go unnoticed there.
  if (!url || url.username || url.password || uri.includes('#')) return false
  // Plain HTTP passes for loopback hosts alone, on whatever port. URL keeps the brackets around an
  // IPv6 host, hence '[::1]'.
  return (
    url.protocol === 'https:' ||
    (url.protocol === 'http:' && ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname))
  )
}

function published(metadata: object): OAuthRoute {
  // Lets web pages of other origins read the metadata. The other JSON answers do not get this
  // header.
  return (_, response) => sendJson(response.setHeader('access-control-allow-origin', '*'), 200, metadata)
}

function sendJson(response: ServerResponse, status: number, body: object) {
  response
    .writeHead(status, { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' })
    .end(JSON.stringify(body))
}
