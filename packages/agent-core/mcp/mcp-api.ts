/*
 * Joins the parts of the MCP service behind one HTTP handler: `/mcp` goes to the protocol, and
 * other paths are offered to the OAuth server first and then to the control routes. A call to
 * `/mcp` has its token checked, is entered in `activity.requests`, has its body read and is
 * authorized again before the protocol answers. Errors that carry a status leave as JSON-RPC
 * errors. The protocol module loads with the first call that gets that far, and later calls share
 * it.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { failure, type StatusError } from '#contracts/errors'
import { isRecord } from '#contracts/json'
import { HttpIncomingRequests } from '#runtime-core/http/http-incoming-requests'
import { readJsonRequest } from '#runtime-core/http/request-body'
import { currentProject, DEFAULT_PROJECT_ID } from '#runtime-core/http/request-project'
import type { RouteHandler, RouteHelpers } from '#runtime-core/http/routes'
import { getLocale, runWithLocale, translate } from '#runtime-core/translation'
import { ACCESS_CHANGED, createMcpActivity, type McpRequestAccess, STOPPING } from './activity.ts'
import { createControlRoutes } from './control-routes.ts'
import type { McpOptions } from './mcp-options.ts'
import { createMcpOAuth } from './oauth/oauth-server.ts'
import { createMcpPages } from './pages.ts'
import type { McpProtocol } from './protocol.ts'

const MOST_BODY_BYTES = 32 * 1024 * 1024
const REFUSED = -32001
const PARSE_ERROR = -32700

/** All that outside agents meet: the endpoint, its authorization server, and the line to the page. */
export function createMcpApi(options: McpOptions) {
  const { line } = options
  const pages = createMcpPages(line, options.owner)
  const activity = createMcpActivity(options, pages)
  const oauth = createMcpOAuth(options)
  const handleControl = createControlRoutes(options, line, pages, activity)
  const incoming = new HttpIncomingRequests({ unavailable: STOPPING })
  let protocol: Promise<McpProtocol> | undefined

  // The switch is read anew at each check, so turning it off also fails a token that passed a
  // moment ago. Either kind of token will do: the account's own or one from the OAuth server.
  async function isAuthentic({ headers }: IncomingMessage) {
    const token = /^Bearer (.*)$/.exec(headers.authorization ?? '')?.[1]?.trim()
    if (!token || !(await options.isEnabled())) return false
    return (await options.isAccessToken(token)) || oauth.isAccessToken(token)
  }

  async function handleMcp(request: IncomingMessage, response: ServerResponse, helpers: RouteHelpers) {
    // Kept apart from the default below: `access` needs some project in any case, while the
    // protocol is told whether the request named one.
    const explicitProject = currentProject()
    activity.assertRunning()
    if (request.headers.origin) helpers.sameOrigin(request)
    if (!(await isAuthentic(request))) throw failure('MCP 访问令牌无效', 401)

    const { abort, signal, finish, clientSignal } = incoming.begin(request, response)
    const access: McpRequestAccess = { projectId: explicitProject || DEFAULT_PROJECT_ID, abort }
    // `revoked` may be set while the checks between are awaited, hence the second look at it. The
    // protocol gets this function too and can repeat the check later in the call.
    async function assertAuthorized() {
      if (access.revoked) throw access.revoked
      if (!(await isAuthentic(request))) throw failure(ACCESS_CHANGED, 401)
      await activity.assertProjectOpen(access.projectId)
      if (access.revoked) throw access.revoked
    }

    // Entered before the body is read, so that a call can be revoked while it is still being
    // uploaded.
    activity.requests.add(access)
    try {
      const body = await readBody(request, signal)
      // The promise itself is stored, not its outcome, so calls that arrive during the import wait
      // for the same protocol.
      protocol ??= import('./protocol.ts').then(({ openMcpProtocol }) =>
        openMcpProtocol({ options, pages, activity }, MOST_BODY_BYTES),
      )
      const { answer } = await protocol
      await assertAuthorized()
      const { authorization, 'user-agent': program, 'mcp-session-id': given } = request.headers
      // two agents of one program differ by it; no session is kept
      const fresh = isInitialize(body) && crypto.randomUUID()
      if (fresh) response.setHeader('mcp-session-id', fresh)
      // An agent that initializes gets a new id and is expected to send it back, which keeps its
      // identity stable. Without that header, agents with the same token and program count as one.
      const identity = [authorization, program, fresh || given].join('\n')
      await answer(request, response, body, {
        access,
        explicitProject,
        identity,
        signal: clientSignal,
        assertAuthorized,
      })
    } finally {
      activity.requests.delete(access)
      finish()
    }
  }

  // Once headers are out, or when the error has no status, it is thrown on. The id is null because
  // nothing here reads it from the body. A 401 also names the metadata from which a client learns
  // where to get a token.
  function refuse(response: ServerResponse, error: StatusError) {
    if (response.headersSent || !error.status) throw error
    const { status, rpcCode: code = REFUSED, message } = error
    response
      .writeHead(status, {
        'content-type': 'application/json',
        ...(status === 401 && {
          'www-authenticate': `Bearer resource_metadata="${oauth.protectedResourceMetadata}"`,
        }),
      })
      .end(JSON.stringify({ jsonrpc: '2.0', id: null, error: { code, message: translate(message) } }))
  }

  const handle: RouteHandler = async (request, response, url, helpers) => {
    if (url.pathname !== '/mcp')
      return (await oauth.handle(request, response, url)) || handleControl(request, response, url, helpers)
    // few agents name a language; their users read the window's
    const locale = /[a-z]/i.test(request.headers['accept-language'] ?? '') ? getLocale() : options.locale()
    // `refuse` runs inside the locale as well, since it translates the message.
    await runWithLocale(locale, () =>
      handleMcp(request, response, helpers).catch(error => refuse(response, error)),
    )
    return true
  }

  return {
    handle,
    ownCredentials: (pathname: string) => pathname === '/mcp' || oauth.owns(pathname),
    disconnectUser: activity.disconnectUser,
    prepareProjectRemoval: activity.prepareProjectRemoval,

    async stop() {
      // Before the first call there is no protocol, and stopping doesn't load one just to close
      // it.
      await Promise.all([activity.stop(), incoming.stop(), protocol?.then(({ close }) => close())])
    },
  }
}

/**
 * `flat` lets one message and a batch take the same path: `{…}` becomes `[{…}]`, and `[[a, b]]`
 * becomes `[a, b]`. A request without a body gives `[undefined]`, which is no record.
 */
const isInitialize = (body: unknown) =>
  [body].flat().some(message => isRecord(message) && message.method === 'initialize')

async function readBody(request: IncomingMessage, signal: AbortSignal) {
  if (request.method !== 'POST') return undefined
  const rules = {
    maxBytes: MOST_BODY_BYTES,
    objectOnly: false,
    tooLargeMessage: 'MCP 请求过大',
    invalidMessage: 'Parse error',
  }
  // An aborted read reports why it was aborted, not the broken body that results. Otherwise the
  // same error goes on with its status, and only the RPC code is added.
  return readJsonRequest(request, rules).catch((error: StatusError) => {
    throw signal.aborted ? signal.reason : Object.assign(error, { rpcCode: PARSE_ERROR })
  })
}
