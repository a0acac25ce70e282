import { useEventListener, useIntervalFn } from '@vueuse/core'
import { ref, watch } from 'vue'
import type { Session } from '#renderer/studio/session/use-session'

/** How many feedback threads have answers that the user hasn't seen. */
export function useFeedbackUnread(session: Session) {
  const unread = ref(0)

  async function read() {
    if (!session.signedIn || document.hidden) return
    const { owner } = session
    const reply = await fetch('/api/imagine/feedback?status=open', { cache: 'no-store' }).catch(
      () => undefined,
    )
    const body = reply?.ok ? await reply.json().catch(() => undefined) : undefined
    if (body && owner === session.owner) unread.value = Number(body.unread) || 0
  }

  watch(
    () => session.signedIn && session.owner,
    () => {
      unread.value = 0
      void read()
    },
    { immediate: true },
  )
  useIntervalFn(read, 120_000)
  useEventListener(window, ['focus', 'quor-feedback-read'], read)
  return unread
}
