/*
 * Defines the account endpoints as route entries that parse the input, check it, and pass the work
 * to `accounts` or `ledger`; nothing is stored here. Login, code check and reset all end in the
 * shared signIn, which sets the cookie and returns the session. Routes marked open also answer
 * strangers, while the others rely on a session being there before `answer` runs. A refused input
 * leaves as a thrown failure with its HTTP status.
 */
import { z } from 'zod'
import { failure } from '#contracts/errors'
import { readInput, type Call, type Route } from '#tools/local-cloud/frame/route'
import type { Accounts } from './accounts.ts'
import { type Ledger, roundCredits, type StoredEntry } from './ledger.ts'

/** No mail leaves this machine, so everybody knows the code. */
const emailCode = '123456'

const email = z.string().trim().toLowerCase().max(254)
/**
 * The minimum length is left to assertPassword, so a short password at login is simply a wrong
 * one.
 */
const password = z.string().max(1000)

/**
 * `reserved` is a function, so each ledger request gets the current amount.
 */
export function accountRoutes(
  accounts: Accounts,
  ledger: Ledger,
  reserved: (account: string) => number,
): Route[] {
  function signIn({ response }: Call, account: string) {
    const token = accounts.signIn(account)
    // HttpOnly hides the cookie from scripts, so the page learns its csrf token from the reply
    // instead. The age is 365 days in seconds.
    response.setHeader(
      'set-cookie',
      `quor_session=${token}; Path=/; HttpOnly; SameSite=Lax; Max-Age=31536000`,
    )
    // The request doesn't carry the new cookie yet, so the session has to be found by its token.
    return { session: accounts.describeToken(token) }
  }

  return [
    {
      at: 'POST /api/imagine/login-password',
      open: true,
      async answer(call) {
        const input = await readInput(call.request, z.object({ email, password }))
        const account = await accounts.checkPassword(input.email, input.password)
        // An unknown address, an account without a password and a wrong password all get this same
        // reply.
        if (!account) throw failure('邮箱或密码不正确', 401)
        return signIn(call, account)
      },
    },
    { at: 'GET /api/imagine/email/config', open: true, answer: () => ({ enabled: true, cooldown: 60 }) },
    {
      at: 'POST /api/imagine/email/request-code',
      open: true,
      async answer({ request }) {
        assertEmail((await readInput(request, z.object({ email }))).email)
        return { cooldown: 60 }
      },
    },
    {
      at: 'POST /api/imagine/email/verify-code',
      open: true,
      async answer(call) {
        const input = await readInput(call.request, z.object({ email, code: z.string() }))
        assertEmail(input.email)
        assertCode(input.code)
        // A new address gets its account and starting credits here.
        return signIn(call, accounts.findOrRegister(input.email))
      },
    },
    {
      at: 'POST /api/imagine/password/reset',
      open: true,
      async answer(call) {
        const input = await readInput(call.request, z.object({ email, code: z.string(), password }))
        // The order decides which fault is told: a wrong code gives 422 even for an unknown
        // address, and 404 needs a right code and a long enough password.
        assertCode(input.code)
        assertPassword(input.password)
        if (!accounts.exists(input.email)) throw failure('该邮箱尚未注册', 404)
        const account = accounts.findOrRegister(input.email)
        await accounts.setPassword(account, input.password)
        return signIn(call, account)
      },
    },
    {
      at: 'GET /api/imagine/session',
      open: true,
      answer: ({ request }) => ({ session: accounts.describe(request) }),
    },
    {
      at: 'POST /api/imagine/logout',
      async answer({ request }) {
        await readInput(request, z.strictObject({}))
        accounts.signOut(request)
        return {}
      },
    },
    {
      at: 'POST /api/imagine/profile',
      async answer({ request, account }) {
        const { name } = await readInput(request, z.object({ name: z.string().trim() }))
        // The u flag counts code points, so a simple emoji is one character. Control characters
        // and line separators are refused, as is a name that trimming left empty.
        if (!/^[^\p{Cc}\p{Zl}\p{Zp}]{1,60}$/u.test(name)) throw failure('昵称需为 1 到 60 个字符', 422)
        accounts.rename(account, name)
        return { session: accounts.describe(request) }
      },
    },
    {
      at: 'POST /api/imagine/password',
      async answer({ request, account }) {
        // An account opened by code has no password yet and may set its first one without
        // `currentPassword`.
        const schema = z.object({ currentPassword: password.default(''), newPassword: password })
        const { currentPassword, newPassword } = await readInput(request, schema)
        assertPassword(newPassword)
        const { user } = accounts.describe(request)!
        if (user.hasPassword && !(await accounts.checkPassword(user.email, currentPassword)))
          throw failure('原密码不正确', 422)
        await accounts.setPassword(account, newPassword)
        // Must come before describe, since it replaces the csrf token that the reply has to hand
        // out.
        accounts.renewSession(request)
        return { session: accounts.describe(request) }
      },
    },
    {
      at: 'GET /api/imagine/ledger',
      answer({ url, account }) {
        const from = time(url.searchParams.get('from'), new Date(0))
        const to = time(url.searchParams.get('to'), new Date('9999-12-31'))
        return summarize(ledger.entries(account, from, to), reserved(account))
      },
    },
  ]
}

/** The last two hundred changes, and sums over all of them. What was given back counts as never spent. */
function summarize(entries: StoredEntry[], reserved: number) {
  // A refund, whose reason ends in 退还, is a use with negative spending: −30 and then +10 give 30 −
  // 10 = 20 spent and nothing gained.
  const isUse = ({ reason, delta }: StoredEntry) => delta < 0 || reason.endsWith('退还')
  const uses = entries.filter(isUse).map(({ createdAt, delta }) => ({ createdAt, spent: -delta }))
  const gains = entries.filter(entry => !isUse(entry))
  return {
    items: entries.slice(0, 200),
    summary: {
      spent: roundCredits(uses.reduce((total, { spent }) => total + spent, 0)),
      gained: roundCredits(gains.reduce((total, { delta }) => total + delta, 0)),
      reserved,
      dailyUsage: uses,
    },
  }
}

function time(text: string | null, otherwise: Date) {
  const date = text ? new Date(text) : otherwise
  // toISOString throws a RangeError on an invalid date, so this turns it into a 400 first. The ISO
  // form matches the stored times, which the ledger compares as text.
  if (Number.isNaN(date.getTime())) throw failure('时间格式不正确', 400)
  return date.toISOString()
}

function assertEmail(address: string) {
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) throw failure('请输入有效的邮箱地址', 422)
}

function assertCode(code: string) {
  if (code !== emailCode) throw failure('验证码错误或已过期', 422)
}

function assertPassword(text: string) {
  if (text.length < 8) throw failure('密码至少需要 8 位', 422)
}
