/*
 * Keeps one shared promise of the cloud's protocol check for the current authRevision, so
 * simultaneous callers wait for the same request.
 */
import { assertDesktopMediaProtocol } from '#contracts/generation/media-delivery'
import type { TaskServices } from './task-services.ts'

/** Asks the cloud once for each sign-in whether it lets this device save what it makes. */
export function createMediaProtocolCheck({ cloud, accounts }: Pick<TaskServices, 'cloud' | 'accounts'>) {
  let last: { authRevision: number; passed: Promise<void> } | undefined

  async function check() {
    const { signal, keep } = accounts.begin('账号已切换，请重新读取服务状态')
    assertDesktopMediaProtocol(await keep(cloud.json('/api/imagine/config', { signal })))
  }

  return async function ensureMediaProtocol() {
    if (last?.authRevision !== cloud.authRevision) {
      const asked = { authRevision: cloud.authRevision, passed: check() }
      last = asked
      asked.passed.catch(() => {
        // A late failure from an older sign-in must not clear the newer check; a cleared one is
        // asked again on the next call.
        if (last === asked) last = undefined
      })
    }
    await last.passed
  }
}
