import { useEventListener, useIntervalFn } from '@vueuse/core'
import { computed, nextTick, ref, shallowRef } from 'vue'
import { accountApi, type CloudUser } from '#contracts/api/account'
import type { Endpoint } from '#contracts/api/endpoint'
import type { QuorDesktop } from '#contracts/desktop/bridge'
import { t, type ShellKey } from '#renderer/i18n'
import { tellPage } from '#renderer/page'
import { ask } from '#renderer/requests'

export type AccountStatus = ReturnType<typeof useAccountStatus>

/**
 * Who is signed in at this desktop. When the host changes the account it waits, with the window disabled, until the
 * page shows the new one and says so: also when the new one can't be read.
 */
export function useAccountStatus(bridge: QuorDesktop) {
  /** Null when nobody is signed in; nothing while that isn't known. */
  const account = shallowRef<CloudUser | null>()
  /** The service has ended the session; the user hasn't signed out. */
  const expired = ref(false)
  const read = ref(false)
  const changing = ref(false)
  const error = ref('')
  const busy = ref(false)
  let latest = 0

  async function refresh(failed: ShellKey = 'desktop.account.unavailable') {
    const own = ++latest
    const change = bridge.getSessionTransition()
    const found = await ask(accountApi.status, {}, { anyAccount: true }).then(
      ({ cloud }) => cloud,
      () => undefined,
    )
    if (own !== latest) return true // a newer answer is on its way
    if (found !== undefined || change) account.value = found?.account
    if (found) expired.value = found.expired
    if (found === undefined) error.value = t(failed)
    read.value = true
    if (change) await completeChange(change)
    return found !== undefined
  }

  /** The old account's page goes first; the new one's comes when the server answers for the new account. */
  async function completeChange(change: string) {
    changing.value = true
    await nextTick()
    await bridge.completeSessionChange(change).catch(() => undefined) // the host has moved on
    changing.value = false
  }

  /** Signs in or out; answers whether it is done. */
  async function act(request: Endpoint, input: object, prepare?: () => Promise<void>) {
    busy.value = true
    error.value = ''
    try {
      await prepare?.()
      const { session } = await ask(accountApi.session, {}, { anyAccount: true })
      const headers = { 'x-csrf-token': session.csrf ?? '' }
      await ask(request, input, { anyAccount: true, headers })
      const done = await refresh('desktop.account.statusFailed')
      if (done) tellPage('quor-desktop-session')
      return done
    } catch (failed) {
      error.value = (failed as Error).message || t('desktop.action.failed')
      return false
    } finally {
      busy.value = false
    }
  }

  useEventListener(window, ['quor-desktop-session', 'online'], () => void refresh())
  useIntervalFn(() => account.value && void refresh(), 30_000)
  void refresh()

  return {
    account,
    expired,
    read,
    error,
    busy,
    refresh,
    act,
    /** What the page is built for. Another key builds it anew. */
    key: computed(() => account.value?.id ?? account.value?.workspaceKey ?? 'local'),
    showsPage: computed(() => read.value && !changing.value),
  }
}
