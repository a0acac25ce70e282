import { hash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { zstdDecompressSync } from 'node:zlib'
import type { JsonRecord } from '#contracts/json'
import { readSignInSettings, SIGN_IN_CLIENTS } from '#contracts/models/vendor-addresses'
import { openServer } from './open-server.ts'
import { startTextVendor, vendorToken } from './text-vendor.ts'
import { throughVendors } from './through-vendors.ts'

export type SignInVendors = Awaited<ReturnType<typeof startSignInVendors>>

type Asked = { host: string; path: string; headers: IncomingHttpHeaders; fields: JsonRecord }
/** One sign-in, from its beginning to its newest tokens. */
type Grant = {
  client: string
  page?: URLSearchParams
  code?: string
  approved?: boolean
  access?: string
  refresh?: string
}

export const signInSettings = readSignInSettings({
  QUOR_GEMINI_CLIENT_ID: 'gemini-client',
  QUOR_GEMINI_CLIENT_SECRET: 'gemini-client-secret',
  QUOR_ANTIGRAVITY_CLIENT_ID: 'antigravity-client',
  QUOR_ANTIGRAVITY_CLIENT_SECRET: 'antigravity-client-secret',
  QUOR_CODE_ASSIST_ORIGIN: 'https://assist.test',
  QUOR_WORKBUDDY_CN_ORIGIN: 'https://www.buddy-cn.test',
  QUOR_WORKBUDDY_GLOBAL_ORIGIN: 'https://www.buddy-global.test',
})

/** Every token that the vendors give holds this, so that a test can look for them all. */
export const TOKEN_MARK = 'never-show-'

/** One model of each protocol that Copilot speaks. */
export const COPILOT_MODELS = ['claude-fable-5.1', 'gemini-4-carbon', 'gpt-5.3-codex']

/**
 * All vendors' sign-in services on this machine. They are strict: a code is good once and only with its verifier and
 * address, and of a sign-in's tokens only the newest count.
 */
export async function startSignInVendors() {
  const models = await startTextVendor()
  const grants: Grant[] = []
  const vendors = {
    origin: '',
    requests: [] as Asked[],
    /** Seconds for which new tokens are good. */
    lifetime: 3600,
    /** The user says no on the vendor's page. */
    refusing: false,
    /** The project that a Google account must name, when it has none of its own. */
    project: '',
    refreshes: 0,
    /** A refresh is answered once this has settled. */
    refreshGate: Promise.resolve(),
    revoke: () => void grants.splice(0),

    /** Plays the user at a vendor's page; gives the address to which the browser is sent on, if any. */
    async approve(address: string) {
      const page = await throughVendors(vendors.origin, fetch)(address, { redirect: 'manual' })
      return page.headers.get('location')
    },
    /** The same with the browser's way back to the app. */
    async browse(address: string) {
      const back = await vendors.approve(address)
      return back ? fetch(back.replace('localhost', '127.0.0.1')) : undefined
    },
    async stop() {
      server.closeAllConnections()
      await Promise.all([once(server.close(), 'close'), models.stop()])
    },
  }

  const json = (body: object, status = 200) => Response.json(body, { status })
  const refused = () => json({ error: 'invalid_grant' }, 400)
  const unauthorized = () => json({ error: { message: 'unauthorized' } }, 401)
  const begin = (client: unknown, more?: Partial<Grant>) =>
    grants[grants.push({ client: String(client), code: randomUUID(), ...more }) - 1]!
  const withCode = (code: unknown) => grants.find(grant => code && grant.code === code)
  const bearer = ({ headers }: Asked, kind: 'access' | 'refresh' = 'access') =>
    grants.find(grant => grant[kind] && headers.authorization === `Bearer ${grant[kind]}`)

  function tokens(grant: Grant) {
    const access = vendorToken.replace(/up$/, TOKEN_MARK + randomUUID())
    Object.assign(grant, { code: undefined, access, refresh: TOKEN_MARK + randomUUID() })
    return { access_token: access, refresh_token: grant.refresh, expires_in: vendors.lifetime }
  }

  function authorize({ fields }: Asked) {
    const page = new URLSearchParams(fields as Record<string, string>)
    const { code } = begin(fields.client_id, { page })
    const answer = new URLSearchParams({
      state: page.get('state')!,
      ...(vendors.refusing ? { error: 'access_denied' } : { code: code! }),
    })
    return Response.redirect(`${page.get('redirect_uri')}?${answer}`, 302)
  }

  async function token({ fields, host }: Asked) {
    const { client_id: client, client_secret: secret, grant_type: type } = fields
    if (host.endsWith('googleapis.com') && secret !== `${client}-secret`) return refused()
    if (type === 'refresh_token') {
      const grant = grants.find(({ refresh }) => refresh === fields.refresh_token)
      vendors.refreshes++
      await vendors.refreshGate
      return grant && grant.client === client ? json(tokens(grant)) : refused()
    }
    const grant = withCode(fields.code ?? fields.device_code)
    if (!grant || grant.client !== client) return refused()
    if (!grant.page) {
      if (grant.approved) return json(tokens(grant))
      return json({ error: 'authorization_pending' }, host === 'github.com' ? 200 : 400)
    }
    const proven =
      hash('sha256', String(fields.code_verifier), 'base64url') === grant.page.get('code_challenge')
    return proven && fields.redirect_uri === grant.page.get('redirect_uri') ? json(tokens(grant)) : refused()
  }

  function deviceCode({ host, fields }: Asked) {
    const { code } = begin(fields.client_id)
    const page = `https://${host}/device`
    const user_code = 'ABCD-1234'
    return json({
      device_code: code,
      device_auth_id: code,
      user_code,
      verification_uri: page,
      verification_uri_complete: page,
      interval: 1,
      expires_in: 600,
    })
  }

  function approveLatest() {
    grants.at(-1)!.approved = true
    return json({})
  }

  async function answer({ path, fields }: Asked) {
    const reply = await fetch(models.origin + path, { method: 'POST', body: JSON.stringify(fields) })
    return new Response(await reply.text(), { headers: { 'content-type': 'text/event-stream' } })
  }

  const signedIn = (route: (asked: Asked) => Response | Promise<Response>) => (asked: Asked) =>
    bearer(asked) ? route(asked) : unauthorized()
  const buddy = (data: object) => json({ code: 0, data })
  const buddyTokens = (grant: Grant, host: string) => buddy({ ...tokens(grant), domain: host })
  const seenOnce = new Set<unknown>()
  const firstTime = (what: unknown) => !seenOnce.has(what) && seenOnce.add(what)

  /** By the end of the path; the first that fits. */
  const routes: Record<string, (asked: Asked) => Response | Promise<Response>> = {
    '/oauth/authorize': authorize,
    '/o/oauth2/v2/auth': authorize,
    '/device': approveLatest,
    '/login': approveLatest,
    '/deviceauth/usercode': deviceCode,
    '/device/code': deviceCode,
    '/device_authorization': deviceCode,
    '/deviceauth/token'({ fields }) {
      const grant = withCode(fields.device_auth_id)
      if (!grant?.approved) return json({}, 403)
      const redirect_uri = `${new URL(SIGN_IN_CLIENTS.codex.tokenUrl).origin}/deviceauth/callback`
      grant.page = new URLSearchParams({
        redirect_uri,
        code_challenge: hash('sha256', 'verifier', 'base64url'),
      })
      return json({ authorization_code: grant.code, code_verifier: 'verifier' })
    },
    '/copilot_internal/v2/token'(asked) {
      // the token of the sign-in itself stays, and fetches those for the models
      const grant = bearer(asked, 'refresh') ?? bearer(asked)
      if (!grant) return unauthorized()
      const { access_token } = tokens(grant)
      grant.refresh = asked.headers.authorization!.slice('Bearer '.length)
      return json({ token: access_token, expires_at: Date.now() / 1000 + vendors.lifetime })
    },
    '/plugin/auth/state'({ host, fields }) {
      const { code: state } = begin(host)
      return buddy({ state, authUrl: `https://${host}/login?state=${state}&platform=${fields.platform}` })
    },
    '/plugin/auth/token'({ host, fields }) {
      const grant = withCode(fields.state)
      return grant?.approved ? buddyTokens(grant, host) : json({ code: 11217 })
    },
    '/plugin/auth/token/refresh'({ host, headers }) {
      const grant = grants.find(({ refresh }) => refresh === headers['x-refresh-token'])
      return grant ? buddyTokens(grant, host) : json({ code: 12153 })
    },
    '/plugin/login/account': signedIn(({ fields }) =>
      firstTime(fields.state) ? json({ code: 12151 }) : buddy({ uid: 7, nickname: 'Ann' }),
    ),
    '/personal/models': signedIn(() =>
      buddy({ models: [{ id: 'buddy' }, { id: 'theirs' }], agents: [{ name: 'cli', models: ['buddy'] }] }),
    ),
    '/codex/models': signedIn(() => json({ models: [{ slug: 'gpt-5.6-luna' }, { slug: 'brand-new' }] })),
    '/models': signedIn(() => json({ data: COPILOT_MODELS.map(id => ({ id, model_picker_enabled: true })) })),
    '/wham/usage': signedIn(() =>
      json({
        rate_limit: {
          primary_window: { used_percent: 85, limit_window_seconds: 18_000 },
          secondary_window: { used_percent: 20.4, limit_window_seconds: 604_800 },
        },
      }),
    ),
    '/token': token,
    '/access_token': token,
    ':loadCodeAssist': signedIn(({ fields }) => {
      if (!vendors.project) return json({ currentTier: {}, cloudaicompanionProject: { id: 'own-project' } })
      return json(fields.cloudaicompanionProject === vendors.project ? { currentTier: {} } : {})
    }),
    ':generateContent': signedIn(() =>
      json({ response: { candidates: [{ content: { parts: [{ text: 'Hello' }] } }] } }),
    ),
    ':streamGenerateContent': signedIn(async asked => {
      const reply = await answer(asked)
      return new Response((await reply.text()).replace(/^data: (.*)$/gm, 'data: {"response":$1}'), reply)
    }),
    '/responses': signedIn(answer),
    '/messages': signedIn(answer),
    '/chat/completions': signedIn(answer),
  }

  const server = createServer(async (incoming, response) => {
    const { headers } = incoming
    const { host, pathname: path, searchParams } = new URL(`https:/${incoming.url}`)
    const raw = await buffer(incoming)
    const text = String(headers['content-encoding'] === 'zstd' ? zstdDecompressSync(raw) : raw)
    const body = text.startsWith('{') ? JSON.parse(text) : Object.fromEntries(new URLSearchParams(text))
    const asked = { host, path, headers, fields: { ...Object.fromEntries(searchParams), ...body } }
    vendors.requests.push(asked)
    const route = Object.entries(routes).find(([end]) => path.endsWith(end))?.[1]
    const reply = (await route?.(asked)) ?? json({}, 404)
    response.writeHead(reply.status, Object.fromEntries(reply.headers)).end(await reply.text())
  })
  vendors.origin = await openServer(server)
  return vendors
}
