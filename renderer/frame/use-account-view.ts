import { nextTick, onScopeDispose, ref } from 'vue'
import { isRecord } from '#contracts/json'

/**
 * Who is signed in, as a key under which the page is built anew for each account. When the host changes the
 * account it waits, with the window disabled, until the page shows the new one and says so.
 */
export function useAccountView() {
  const accountKey = ref('local')
  const bridge = window.quorDesktop
  if (!bridge) return accountKey

  const showAccount = async () => {
    const change = bridge.getSessionTransition()
    const key = await readAccountKey()
    if (change !== bridge.getSessionTransition()) return // the next change shows itself
    accountKey.value = key
    await nextTick()
    if (change) await bridge.completeSessionChange(change).catch(() => undefined) // the host has moved on
  }
  window.addEventListener('quor-desktop-session', showAccount)
  onScopeDispose(() => window.removeEventListener('quor-desktop-session', showAccount))
  return accountKey
}

async function readAccountKey() {
  const status: unknown = await fetch('/api/desktop/status', { cache: 'no-store' })
    .then(reply => reply.json())
    .catch(() => undefined) // the page has to show something; the account's own panel tells of the failure
  const account = isRecord(status) && isRecord(status.cloud) ? status.cloud.account : undefined
  return isRecord(account) ? String(account.id ?? account.workspaceKey ?? 'local') : 'local'
}
