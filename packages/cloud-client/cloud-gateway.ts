import type { CloudUser as SessionUser } from '#contracts/api/account'
import { failure, statusOf } from '#contracts/errors'
import { isLanguageTag } from '#contracts/i18n/languages'
import { discardBody } from '#runtime-core/http/response-body'
import { SingleFlight } from '#runtime-core/single-flight'
import { assertGenerationAllowed, cloudApiUrl, cloudFileUrl, cloudOrigin } from './cloud-paths.ts'
import { answerOfCloud, readCloudReply } from './cloud-reply.ts'
import { fetchPatiently } from './patience.ts'
import { type CredentialFile, type WriteOutcome, createSessionWriter } from './session-writer.ts'
import { createSharedCheck } from './shared-check.ts'

/** The session as the cloud gave it; only these members are read here. */
export type CloudSession = { csrf: string; user: CloudUser; [member: string]: unknown }
type CloudUser = SessionUser & { [member: string]: unknown }

export type CloudFetch = (url: URL, init: RequestInit & { duplex?: 'half' }) => Promise<Response>

export type CloudGatewayOptions = {
  storage: CredentialFile
  origin: string
  requestFetch?: CloudFetch
  /** The new session is in place. */
  onSessionChange?: () => void
  /** Runs the switch once the open window has saved, or fails without running it. `lapsed`: nobody has asked for it. */
  changeSession?: (apply: () => void, lapsed: boolean) => void | Promise<void>
}

export type CloudRequest = {
  method?: string
  body?: unknown
  rawBody?: BodyInit
  headers?: HeadersInit
  signal?: AbortSignal
  anonymous?: boolean
  updateCookie?: boolean
  /** Any 401 ends the session. */
  isSecond?: boolean
}

const SESSION = '/api/imagine/session'
const LOGOUT = '/api/imagine/logout'
const SESSION_COOKIE = 'quor_session='
const SIGNED_OUT = '登录已过期，请重新登录'

/**
 * The signed-in cloud account, and the only way to the cloud service. Every change of session raises
 * `authRevision`: whoever waited on the network under an older revision drops what they computed.
 */
export class CloudGateway {
  readonly origin: string
  session: CloudSession | null = null
  status: 'offline' | 'online' | 'login-required' = 'offline'
  authenticationExpired = false
  authRevision = 0
  language = ''

  #cookie = ''
  #switches = 0
  /** The last session has ended without the user's asking, or while the window couldn't save. */
  #lapsed = false
  #check: (ReturnType<typeof createSharedCheck<CloudSession | null>> & { revision: number }) | null = null
  #stopping: Promise<WriteOutcome> | null = null
  /** Second questions, by the cookie that was refused. */
  readonly #doubts = new SingleFlight<boolean>()
  readonly #lifetime = new AbortController()
  readonly #options: CloudGatewayOptions
  readonly #writer: ReturnType<typeof createSessionWriter>

  constructor(options: CloudGatewayOptions) {
    this.origin = cloudOrigin(options.origin)
    this.#options = options
    this.#writer = createSessionWriter(options.storage, () => ({
      revision: this.authRevision,
      cookie: this.#cookie,
      text: JSON.stringify({ origin: this.origin, cookie: this.#cookie, session: this.session }),
    }))
  }

  /** The key that names the account's own data; empty when signed out. */
  get account() {
    return accountKey(this.session)
  }

  /** Whether the service knows the account; its files are there all the same. */
  get signedIn() {
    return this.account !== '' && !this.authenticationExpired
  }

  get sessionChanging() {
    return this.#switches > 0
  }

  /** Answers a test whether the account is still the one of this moment. */
  watchAccount() {
    const { account, authRevision } = this
    return () => account === this.account && authRevision === this.authRevision && !this.sessionChanging
  }

  view() {
    return {
      origin: this.origin,
      account: this.session?.user ?? null,
      state: this.status,
      expired: this.#lapsed && this.authenticationExpired,
    }
  }

  setLanguage(value: string | string[] | undefined) {
    const [first] = [value].flat()
    const tag = first?.split(',')[0]?.split(';')[0]?.trim() ?? ''
    if (isLanguageTag(tag)) this.language = tag
  }

  /** Fails once the account has changed since `revision` was taken, or the gateway has stopped. */
  assertAuthRevision(revision: number) {
    this.#lifetime.signal.throwIfAborted()
    // without a status: after a submission this must not read as the cloud's refusal
    if (revision !== this.authRevision) throw new Error('账号已切换，这次结果已忽略')
  }

  /** A sign-in raises the revision when it begins: what is asked while it runs still belongs to the old account. */
  #assertAccount(account: string) {
    if (account !== this.account) throw new Error('账号已切换，这次结果已忽略')
  }

  nextAuthRevision() {
    this.#check?.abort()
    return ++this.authRevision
  }

  /** The cloud's response. Only 401 is an error here: it ends the session. */
  async request(path: string, options: CloudRequest = {}): Promise<Response> {
    const { method = 'GET', signal, anonymous = false, updateCookie = true } = options
    const url = cloudApiUrl(this.origin, path)
    assertGenerationAllowed(method, url.pathname)
    if (!anonymous) {
      if (!this.#cookie || this.authenticationExpired) throw failure('请先登录账号', 401)
      if (this.sessionChanging) throw failure('账号正在切换，请稍后重试', 409)
    }
    const revision = this.authRevision
    const cookie = this.#cookie
    const { account } = this
    const body = options.rawBody ?? (options.body === undefined ? undefined : JSON.stringify(options.body))
    const headers = this.#headers(options)
    const { response, mayBeSignedOut } = await answerOfCloud(
      await this.#fetch(url, { method, headers, signal, body }),
      `${method} ${url.pathname}`,
      options,
    )
    const isInDoubt = mayBeSignedOut && !anonymous && revision === this.authRevision
    // whoever has asked for something paid can't know what has become of it
    if (isInDoubt && (await this.#isRefusedAgain(cookie))) throw failure(SIGNED_OUT, 401, { blocked: true })
    try {
      this.assertAuthRevision(revision)
      if (!anonymous) this.#assertAccount(account)
    } catch (error) {
      void discardBody(response) // nobody reads it: the connection is free at once
      throw error
    }
    if (response.status === 401 && !anonymous) {
      void discardBody(response)
      // not awaited: the window saves first, and may wait for this very answer. If it can't save, `view` tells
      if (this.#cookie === cookie) this.clearSession(revision, url.pathname !== LOGOUT).catch(() => {})
      throw failure(SIGNED_OUT, 401)
    }
    if (updateCookie && this.#cookie === cookie) this.#cookie = sessionCookie(response) ?? cookie
    this.status = this.authenticationExpired ? 'login-required' : 'online'
    return response
  }

  /** Asks who is signed in, after a refusal that any filter on the way could have sent: nobody, or a second one, is certain. */
  #isRefusedAgain(cookie: string) {
    return this.#doubts.run(cookie, async () => {
      const { authRevision } = this
      try {
        const { session } = (await this.json(SESSION, { isSecond: true })) as { session?: CloudSession }
        if (!session) this.clearSession(authRevision, true).catch(() => {}) // as after a 401
        return !session
      } catch (error) {
        return statusOf(error) === 401
      }
    })
  }

  responseJson(response: Response, revision: number) {
    return readCloudReply(response, () => this.assertAuthRevision(revision))
  }

  async json(path: string, options?: CloudRequest) {
    const { account, authRevision } = this
    const value = await this.responseJson(await this.request(path, options), authRevision)
    if (!options?.anonymous) this.#assertAccount(account)
    return value
  }

  /** Null when the entity tag still names the present state. */
  async jsonIfChanged(path: string, etag = '', options: CloudRequest = {}) {
    const revision = this.authRevision
    const headers = new Headers(options.headers)
    if (etag) headers.set('if-none-match', etag)
    const response = await this.request(path, { ...options, headers })
    if (response.status === 304) {
      void discardBody(response)
      this.assertAuthRevision(revision)
      return null
    }
    return { value: await this.responseJson(response, revision), etag: response.headers.get('etag') ?? '' }
  }

  login(credentials: unknown) {
    return this.authenticate('/api/imagine/login-password', credentials)
  }

  loginWithEmailCode(credentials: unknown) {
    return this.authenticate('/api/imagine/email/verify-code', credentials)
  }

  resetPassword(credentials: unknown) {
    return this.authenticate('/api/imagine/password/reset', credentials)
  }

  async authenticate(path: string, credentials: unknown): Promise<CloudSession> {
    // work of the old session that still waits is dropped even if this sign-in fails
    const revision = this.nextAuthRevision()
    const response = await this.request(path, {
      method: 'POST',
      body: credentials,
      anonymous: true,
      updateCookie: false,
    })
    const { session } = (await this.responseJson(response, revision)) as { session?: CloudSession }
    const cookie = sessionCookie(response)
    if (!session || !cookie || cookie === SESSION_COOKIE) throw new Error('登录响应不完整，请重试。')
    await this.publishSession(session, cookie, revision)
    return session
  }

  async publishSession(session: CloudSession | null, cookie: string, revision: number, lapsed = false) {
    const { changeSession = apply => apply(), onSessionChange } = this.#options
    // the window that couldn't save when this account's session ended still works for it, and goes on as it is
    const goesOn = this.authenticationExpired && this.account && accountKey(session) === this.account
    let written: Promise<WriteOutcome> = Promise.resolve('superseded')
    const apply = () => {
      this.assertAuthRevision(revision)
      this.#cookie = cookie
      this.session = session
      this.authenticationExpired = session === null
      this.status = session ? 'online' : 'login-required'
      if (!goesOn) onSessionChange?.()
      written = this.persist({ required: true })
    }
    this.#switches += 1
    try {
      await (goesOn ? apply() : changeSession(apply, lapsed))
    } finally {
      this.#switches -= 1
    }
    await this.confirmPersistence(written, revision)
  }

  /** Takes over a newer record of the same account. */
  async updateSession(session: CloudSession | null | undefined, revision: number, raise = false) {
    this.assertAuthRevision(revision)
    if (!session || accountKey(session) !== this.account) throw new Error('账号已切换，这次结果已忽略')
    this.session = session
    if (!raise) return this.persist()
    const next = this.nextAuthRevision()
    return this.confirmPersistence(this.persist({ required: true }), next)
  }

  persist(options?: { required?: boolean }) {
    return this.#writer.persist(options)
  }

  async confirmPersistence(write: Promise<WriteOutcome>, revision: number) {
    const outcome = await write.catch(error => {
      this.assertAuthRevision(revision)
      throw error
    })
    this.assertAuthRevision(revision)
    if (outcome !== 'saved') throw failure('登录状态已变化，这次此设备保存未提交，请重新登录', 409)
    return outcome
  }

  /** Takes up the session of the last start, without asking the cloud. */
  async restore() {
    const { storage } = this.#options
    try {
      if (!storage.exists()) return false
      const revision = this.authRevision
      const secret = await storage.restore()
      if (!secret) return false
      const stored = JSON.parse(secret.result)
      this.assertAuthRevision(revision)
      if (stored.origin !== this.origin) return false
      this.#cookie = stored.cookie || ''
      this.session = stored.session || null
      this.#writer.remember(secret.shouldReEncrypt ? '' : secret.result)
      if (secret.shouldReEncrypt) void this.persist()
      return this.#cookie !== ''
    } catch {
      // an unreadable file means signed out; it stays for a later start that can read it
      return false
    }
  }

  /** Asks the cloud who is signed in; null when nobody is. Callers at the same time share one request. */
  async refresh({ signal }: { signal?: AbortSignal } = {}) {
    signal?.throwIfAborted()
    if (!this.#cookie) return null
    if (!this.#check || this.#check.aborted || this.#check.revision !== this.authRevision) {
      const revision = this.authRevision
      const check = Object.assign(
        createSharedCheck(aborted => this.#checkSession(revision, aborted)),
        { revision },
      )
      this.#check = check
    }
    return this.#check.join(signal)
  }

  async clearSession(revision = this.authRevision, lapsed = false) {
    this.assertAuthRevision(revision)
    this.#lapsed = lapsed
    this.authenticationExpired = true
    this.#cookie = ''
    this.status = 'login-required'
    void this.persist()
    try {
      await this.publishSession(null, '', this.nextAuthRevision(), lapsed)
    } catch (error) {
      // the window that can't save keeps the account with all its work, and asks for a new sign-in
      this.#lapsed ||= this.session !== null
      throw error
    }
  }

  async logout() {
    const revision = this.nextAuthRevision()
    if (this.#cookie) {
      try {
        await this.json(LOGOUT, { method: 'POST', body: {} })
      } catch (error) {
        if (statusOf(error) !== 401) throw error
        // the request has signed out already, which raised the revision once more
        this.assertAuthRevision(revision + 1)
        return
      }
    }
    await this.clearSession(revision)
  }

  /** A file that the service offers to everybody; goes out without the cookie. */
  async publicFile(
    path: string,
    { method = 'GET', headers = {}, signal }: Pick<CloudRequest, 'method' | 'headers' | 'signal'> = {},
  ) {
    const url = cloudFileUrl(this.origin, path, method)
    return this.#fetch(url, { method, headers, signal })
  }

  stop() {
    if (!this.#stopping) {
      this.#stopping = this.#writer.stop()
      this.#lifetime.abort()
    }
    return this.#stopping
  }

  async #checkSession(revision: number, aborted: AbortSignal): Promise<CloudSession | null> {
    const account = this.account
    const { session } = (await this.json(SESSION, { signal: aborted })) as {
      session?: CloudSession | null
    }
    this.assertAuthRevision(revision)
    aborted.throwIfAborted()
    if (!session) await this.clearSession(revision, true)
    else if (accountKey(session) === account) {
      // the session counts even when the disk refuses it; the writer has logged that
      this.updateSession(session, revision).catch(() => {})
    } else await this.publishSession(session, this.#cookie, this.nextAuthRevision())
    return session ?? null
  }

  #fetch(url: URL, { signal, ...request }: Omit<RequestInit, 'signal'> & { signal?: AbortSignal }) {
    const { requestFetch = fetch } = this.#options
    const signals = [this.#lifetime.signal, signal]
    return fetchPatiently(requestFetch, url, { ...request, redirect: 'error', signals })
  }

  #headers({ body, headers }: CloudRequest) {
    const all = new Headers({ origin: this.origin })
    if (this.language) all.set('accept-language', this.language)
    if (this.#cookie) all.set('cookie', this.#cookie)
    if (body !== undefined) all.set('content-type', 'application/json')
    if (this.session?.csrf) all.set('x-csrf-token', this.session.csrf)
    new Headers(headers).forEach((value, name) => all.set(name, value))
    return all
  }
}

const accountKey = (session: CloudSession | null) => session?.user?.workspaceKey || session?.user?.id || ''

/** The last session cookie that a response sets, as it is sent back. */
function sessionCookie(response: Response) {
  return response.headers
    .getSetCookie()
    .filter(cookie => cookie.startsWith(SESSION_COOKIE))
    .map(cookie => cookie.split(';')[0] ?? '')
    .at(-1)
}
