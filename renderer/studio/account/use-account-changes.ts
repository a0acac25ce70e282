/*
 * Runs the account changes behind one shared busy flag and reports how each ended as a notice.
 * Every action hands its work to `change`, which turns the returned text into a success notice and
 * a thrown error into an error notice. The session is refreshed after the server has agreed, so
 * that the page shows the new state.
 */
import { ref } from 'vue'
import { accountChangesApi } from '#contracts/api/account'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { translateUi } from '#renderer/i18n'
import { savePage } from '#renderer/page'
import { ask } from '#renderer/requests'
import { SESSION_CHANGE_KEY } from '#renderer/studio/session/use-session'
import type { Studio } from '#renderer/studio/studio'

/** What users change about their account, one thing at a time. Each answers whether it is done. */
export function useAccountChanges({ session, navigation, notices }: Studio) {
  const busy = ref<'' | 'nickname' | 'password' | 'sign-out'>('')

  async function change(what: typeof busy.value, work: () => Promise<string>) {
    // A second change is refused, not queued, and leaves the notices of the first alone.
    if (busy.value) return false
    busy.value = what
    notices.clear()
    try {
      notices.showDone(translateUi(await work()))
      return true
    } catch (error) {
      notices.showError(error)
      return false
    } finally {
      busy.value = ''
    }
  }

  return {
    busy,
    saveNickname(entered: string) {
      const name = entered.trim()
      return change('nickname', async () => {
        // Checked after trimming, so a name of spaces alone counts as empty and is refused.
        if (!/^[^\0-\x1f\x7f]{1,60}$/.test(name))
          throw failure('请输入 1–60 字的昵称，不能包含换行或控制字符')
        await ask(accountChangesApi.rename, { name }, { failed: () => msg`昵称保存失败，请重试` })
        await session.refresh()
        tellOtherWindows()
        return '昵称已更新'
      })
    },
    savePassword(currentPassword: string, newPassword: string) {
      // Read before the request, because the refresh below may change it and the message depends
      // on the earlier state. An unknown value counts as having a password.
      const had = session.user?.hasPassword !== false
      return change('password', async () => {
        if (newPassword.length < 8) throw failure('新密码至少需要 8 位')
        const failed = () => (had ? msg`密码修改失败` : msg`密码设置失败`)
        await ask(accountChangesApi.changePassword, { currentPassword, newPassword }, { failed })
        await session.refresh() // later requests need its new token
        return had ? '密码已修改，其他登录会话已退出' : '密码已设置，其他登录会话已退出'
      })
    },
    signOut() {
      return change('sign-out', async () => {
        try {
          // Saving comes first: if it fails, the sign-out request is not sent and the user stays.
          await savePage()
          await ask(accountChangesApi.signOut).catch(error => {
            // signed out already, or the page has moved on to the next account before the answer came
            if (error.status !== 401 && !error.scopeChanged) throw error
          })
        } catch (cause) {
          throw failure('退出登录失败，请重试', 503, { cause })
        }
        navigation.show('look')
        await session.refresh()
        tellOtherWindows()
        return '已退出登录'
      })
    },
  }
}

/**
 * The storage event reaches other windows only when the value changes; the random part keeps two
 * calls in the same millisecond apart.
 */
const tellOtherWindows = () => localStorage.setItem(SESSION_CHANGE_KEY, `${Date.now()}:${Math.random()}`)
