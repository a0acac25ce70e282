import { scrypt, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { promisify } from 'node:util'
import { failure } from '#contracts/errors'
import { digest, type State } from '#tools/local-cloud/frame/state'
import type { Ledger } from './ledger.ts'

export type Accounts = ReturnType<typeof createAccounts>

type AccountRow = { key: string; email: string; name: string; password: string | null }
type SessionRow = { token: string; account: string; csrf: string }

const startCredits = 2000
const scryptAsync = promisify<string, string, number, Buffer>(scrypt)

/** Who has an account, and who is signed in. */
export function createAccounts(state: State, ledger: Ledger) {
  const { sql } = state
  state.layOut(`
    CREATE TABLE IF NOT EXISTS accounts (
      key TEXT PRIMARY KEY, email TEXT NOT NULL UNIQUE, name TEXT NOT NULL, password TEXT
    );
    CREATE TABLE IF NOT EXISTS sessions (
      token TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts (key), csrf TEXT NOT NULL
    );
  `)

  const byEmail = (email: string) =>
    sql.get`SELECT * FROM accounts WHERE email = ${email}` as AccountRow | undefined
  const sessionOf = (request: IncomingMessage) => {
    const token = /(?:^|;\s*)quor_session=([^;]+)/.exec(request.headers.cookie ?? '')?.[1]
    return token
      ? (sql.get`SELECT * FROM sessions WHERE token = ${digest(token)}` as SessionRow | undefined)
      : undefined
  }

  return {
    /** The account's key, or nothing for a stranger. */
    identify: (request: IncomingMessage) => sessionOf(request)?.account ?? '',

    /** Other sites can make a browser send the cookie, but they can't read the token that goes with it. */
    assertIntended(request: IncomingMessage) {
      const token = request.headers['x-csrf-token']
      const onlyReads = request.method === 'GET' || request.method === 'HEAD'
      // a question that was on its way while the token changed is still answered
      if (onlyReads ? !token : token !== sessionOf(request)?.csrf)
        throw failure('请求校验失败，请刷新后重试', 403)
    },

    /** Finds the account of an address whose owner has proved it, or opens one. */
    findOrRegister(email: string) {
      const known = byEmail(email)
      if (known) return known.key
      // made from the address, so that an account finds its workspace again after this service lost its data
      const key = `ws_${digest(email).slice(0, 24)}`
      state.atomically(() => {
        sql.run`INSERT INTO accounts (key, email, name) VALUES (${key}, ${email}, ${email.split('@')[0] ?? email})`
        ledger.add(key, { reason: '注册初始额度', delta: startCredits })
      })
      return key
    },

    exists: (email: string) => byEmail(email) !== undefined,

    async checkPassword(email: string, password: string) {
      const account = byEmail(email)
      const [salt = '', expected = ''] = account?.password?.split(':') ?? []
      const matches =
        expected !== '' &&
        timingSafeEqual(Buffer.from(expected, 'hex'), await scryptAsync(password, salt, 32))
      return matches ? account!.key : null
    },

    async setPassword(account: string, password: string) {
      const salt = state.secret()
      const hash = (await scryptAsync(password, salt, 32)).toString('hex')
      sql.run`UPDATE accounts SET password = ${`${salt}:${hash}`} WHERE key = ${account}`
    },

    rename(account: string, name: string) {
      sql.run`UPDATE accounts SET name = ${name} WHERE key = ${account}`
    },

    /** Opens a session and gives the cookie that stands for it. */
    signIn(account: string) {
      const token = state.secret()
      sql.run`INSERT INTO sessions VALUES (${digest(token)}, ${account}, ${state.secret()})`
      return token
    },

    signOut(request: IncomingMessage) {
      const session = sessionOf(request)
      if (session) sql.run`DELETE FROM sessions WHERE token = ${session.token}`
    },

    signOutEverywhere: (account: string) => sql.run`DELETE FROM sessions WHERE account = ${account}`,

    /** The same cookies now stand for another account. */
    moveSessions: (from: string, to: string) =>
      sql.run`UPDATE sessions SET account = ${to} WHERE account = ${from}`,

    /** After a password change the old token opens nothing any more, and other devices are signed out. */
    renewSession(request: IncomingMessage) {
      const session = sessionOf(request)
      if (!session) return
      sql.run`UPDATE sessions SET csrf = ${state.secret()} WHERE token = ${session.token}`
      sql.run`DELETE FROM sessions WHERE account = ${session.account} AND token <> ${session.token}`
    },

    /** What the app is told about the session, or null for a stranger. */
    describe(request: IncomingMessage) {
      const session = sessionOf(request)
      return session ? describeSession(session) : null
    },

    describeToken: (token: string) =>
      describeSession(sql.get`SELECT * FROM sessions WHERE token = ${digest(token)}` as SessionRow),
  }

  function describeSession({ account, csrf }: SessionRow) {
    const { key, email, name, password } =
      sql.get`SELECT * FROM accounts WHERE key = ${account}` as AccountRow
    const user = {
      id: key,
      workspaceKey: key,
      cloudAccountKey: key,
      email,
      name,
      points: ledger.balance(key),
      hasPassword: password !== null,
    }
    return { csrf, role: 'user', user }
  }
}
