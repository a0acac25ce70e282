/*
 * Keeps a count of unread feedback for the signed-in user, read at once, every two minutes, on
 * focus and when a window event says that feedback was read. A failed read leaves the last count.
 */
import { useEventListener, useIntervalFn } from '@vueuse/core'
import { ref, watch } from 'vue'
import { feedbackApi } from '#contracts/api/feedback'
import { ask } from '#renderer/requests'
import type { Session } from '#renderer/studio/session/use-session'

/** How many feedback threads have answers that the user hasn't seen. */
export function useFeedbackUnread(session: Session) {
  const unread = ref(0)

  async function read() {
    if (!session.signedIn || document.hidden) return
    const { owner } = session
    const reply = await ask(feedbackApi.list, { status: 'open' }).catch(() => undefined)
    // The account may have changed during the request, and its count must not be the last one's.
    if (reply && owner === session.owner) unread.value = reply.unread ?? 0
  }

  // Signing out or changing the account resets the count before anything is read.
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
