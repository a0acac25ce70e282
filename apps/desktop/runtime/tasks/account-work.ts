import type { CloudGateway } from '#cloud-client/cloud-gateway'
import { failure } from '#contracts/errors'

/** Work that belongs to the account which was signed in when it began. */
export type AccountWork = {
  account: string
  authRevision: number
  /** Ends when the account changes or the server stops. */
  signal: AbortSignal
  isCurrent(): boolean
  assertCurrent(): void
  /** What the promise gives, as long as the account is the same by then. */
  keep<Value>(promise: Promise<Value>): Promise<Value>
}

export type AccountLifetime = ReturnType<typeof createAccountLifetime>

export function createAccountLifetime(cloud: CloudGateway) {
  const lifetime = new AbortController()
  let session = new AbortController()

  return {
    /** Ends only when the server stops. */
    signal: lifetime.signal,

    /** For `owner`, or whoever is signed in. `changed` is what callers hear once that is somebody else. */
    begin(changed: string, owner = cloud.account): AccountWork {
      const { account, authRevision } = cloud
      if (!account) throw failure('请先登录账号', 401)
      if (account !== owner) throw failure(changed, 409)
      const signal = AbortSignal.any([lifetime.signal, session.signal])
      const isCurrent = cloud.watchAccount()
      const assertCurrent = () => {
        lifetime.signal.throwIfAborted()
        if (!isCurrent()) throw failure(changed, 409)
      }
      return {
        account,
        authRevision,
        signal,
        isCurrent,
        assertCurrent,
        async keep(promise) {
          try {
            return await promise
          } finally {
            assertCurrent()
          }
        },
      }
    },
    accountChanged() {
      session.abort()
      session = new AbortController()
    },
    stop: () => lifetime.abort(),
  }
}
