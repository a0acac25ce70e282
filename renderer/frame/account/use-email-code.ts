/*
 * `send` sets the state from which `label` follows: `sending` during the request, then `sent` and
 * a `cooldown` in seconds. It doesn't look at them itself, so its caller must.
 */
import { useIntervalFn } from '@vueuse/core'
import { computed, ref } from 'vue'
import { signInApi } from '#contracts/api/account'
import { t } from '#renderer/i18n'
import { ask } from '#renderer/requests'

/** Sends sign-in codes, and makes the user wait before the next one. */
export function useEmailCode() {
  const sent = ref(false)
  const sending = ref(false)
  const cooldown = ref(0)
  // From 1 the count falls to 0, which is falsy, and so the timer stops itself.
  const { pause, resume } = useIntervalFn(() => --cooldown.value || pause(), 1000, { immediate: false })

  async function send(email: string) {
    sending.value = true
    try {
      const reply = await ask(signInApi.sendCode, { email }, { anyAccount: true })
      sent.value = true
      // A missing or zero cooldown becomes 60; `Number(undefined)` is NaN.
      cooldown.value = Number(reply.cooldown) || 60
      resume()
    } catch (error) {
      throw new Error((error as Error).message || t('desktop.email.codeFailed'))
    } finally {
      sending.value = false
    }
  }

  const label = computed(() => {
    if (cooldown.value) return t('desktop.email.cooldown', { n: cooldown.value })
    if (sending.value) return t('studio.processing')
    return t(sent.value ? 'desktop.email.resend' : 'studio.login.otp.send')
  })
  return { sending, cooldown, label, send }
}
