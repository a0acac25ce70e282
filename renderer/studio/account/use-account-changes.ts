import { ref } from 'vue'
import { failure } from '#contracts/errors'
import { translateUi } from '#renderer/i18n'
import { savePage } from '#renderer/page'
import { requestJson } from '#renderer/requests'
import { SESSION_CHANGE_KEY } from '#renderer/studio/session/use-session'
import type { Studio } from '#renderer/studio/studio'

/** What users change about their account, one thing at a time. Each answers whether it is done. */
export function useAccountChanges({ session, navigation, notices }: Studio) {
  const busy = ref<'' | 'nickname' | 'password' | 'sign-out'>('')

  async function change(what: typeof busy.value, work: () => Promise<string>) {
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
        if (!/^[^\0-\x1f\x7f]{1,60}$/.test(name))
          throw failure('请输入 1–60 字的昵称，不能包含换行或控制字符')
        await post('profile', { name }, '昵称保存失败，请重试')
        await session.refresh()
        tellOtherWindows()
        return '昵称已更新'
      })
    },
    savePassword(currentPassword: string, newPassword: string) {
      const had = session.user?.hasPassword !== false
      return change('password', async () => {
        if (newPassword.length < 8) throw failure('新密码至少需要 8 位')
        await post('password', { currentPassword, newPassword }, had ? '密码修改失败' : '密码设置失败')
        await session.refresh() // later requests need its new token
        return had ? '密码已修改，其他登录会话已退出' : '密码已设置，其他登录会话已退出'
      })
    },
    signOut() {
      return change('sign-out', async () => {
        try {
          await savePage()
          await post('logout', {}, '').catch(error => {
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

const post = (path: string, body: object, failed: string) =>
  requestJson(`/api/imagine/${path}`, {
    method: 'POST',
    body: JSON.stringify(body),
    failed: () => ({ id: failed, values: {} }),
  })

const tellOtherWindows = () => localStorage.setItem(SESSION_CHANGE_KEY, `${Date.now()}:${Math.random()}`)
