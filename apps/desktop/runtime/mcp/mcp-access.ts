import { hash, randomBytes, timingSafeEqual } from 'node:crypto'
import type { SessionStorage } from '#adapters/credentials/session-storage'
import { createOAuthStore } from '#agent-core/mcp/oauth/oauth-store'
import type { CloudGateway } from '#cloud-client/cloud-gateway'
import { failure } from '#contracts/errors'
import { createQueue } from '#contracts/in-turn'
import type { McpStatus } from '#contracts/mcp/mcp-status'
import type { SqliteDatabase } from '#runtime-core/sqlite-database'

export type McpAccess = ReturnType<typeof createMcpAccess>

type Access = { enabled: boolean; token: string }
type Keys = Pick<SessionStorage, 'encrypt' | 'decrypt'>

/** Whether the signed-in account lets outside agents in, and the token by which they are known. */
export function createMcpAccess(store: SqliteDatabase, cloud: CloudGateway, keys: Keys) {
  /** By account. Every request asks several times, and the system's key ring is slow. */
  const known = new Map<string, Access>()
  const inTurn = createQueue()
  const withdrawn = new Set<() => void>()

  async function accessOf(account: string): Promise<Access> {
    if (known.has(account)) return known.get(account)!
    const sql = 'SELECT enabled, token FROM mcp_access WHERE account = ?'
    const row = await store.get<{ enabled: number; token: Uint8Array }>(sql, account)
    // a token that can't be read is none; the key ring may open later
    const token = (row && (await keys.decrypt(row.token).catch(() => null))?.result) ?? ''
    const access = { enabled: row?.enabled === 1 && token !== '', token }
    if ((token || !row) && !known.has(account)) known.set(account, access)
    return access
  }

  function signedInAccount() {
    if (!cloud.account) throw failure('请先登录。', 401)
    return cloud.account
  }

  function change(wanted: Partial<Access>, account = signedInAccount()) {
    return inTurn(async () => {
      const before = await accessOf(account)
      const next = { ...before, ...wanted }
      if (next.enabled) next.token ||= newToken()
      if (!next.token) return statusOf(next)
      const sealed = await keys.encrypt(next.token)
      await store.transaction(async () => {
        await store.run(
          'INSERT OR REPLACE INTO mcp_access VALUES (?, ?, ?)',
          account,
          Number(next.enabled),
          sealed,
        )
        if (!next.enabled || next.token !== before.token) await createOAuthStore(store).revokeAll(account)
      })
      known.set(account, next)
      if (before.enabled && (!next.enabled || next.token !== before.token))
        for (const tell of withdrawn) tell()
      return statusOf(next)
    })
  }

  return {
    status: async () => statusOf(await accessOf(signedInAccount())),
    setEnabled: (enabled: boolean) => change({ enabled }),
    /** Gives a new token, and revokes what agents got through OAuth. */
    renewToken: () => change({ token: newToken() }),
    onWithdrawn: (listener: () => void) => void withdrawn.add(listener),

    isEnabled: async () => !!cloud.account && (await accessOf(cloud.account)).enabled,
    async isAccessToken(presented: string) {
      const { token } = await accessOf(cloud.account)
      return token !== '' && timingSafeEqual(digest(presented), digest(token))
    },

    /** For the account that the user was asked about; the answer may have taken a while. */
    async grant(account: string, authRevision: number) {
      if (account !== signedInAccount()) throw failure('登录状态已改变，请重新开启。', 409)
      cloud.assertAuthRevision(authRevision)
      return (await change({ enabled: true }, account)).token!
    },
  }
}

const newToken = () => randomBytes(32).toString('hex')
const digest = (text: string) => hash('sha256', text, 'buffer')
const statusOf = ({ enabled, token }: Access): McpStatus => ({
  ok: true,
  desktop: true,
  enabled,
  hasToken: token !== '',
  ...(enabled && { token }),
})
