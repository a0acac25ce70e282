/*
 * Reveals a growing text at an even pace: a watcher starts a loop of animation frames when the
 * shown text falls behind, and the loop ends by itself once it has caught up. Its state is the
 * shown text, the pending frame and the time of the last step.
 */
import { onScopeDispose, readonly, shallowRef, watch } from 'vue'

const SHORTEST_STEP_MS = 32
const LONGEST_STEP_MS = 64

/** A text that arrives in bursts, as one that is written evenly. */
export function useSmoothText(content: () => string, enabled: () => boolean) {
  const shown = shallowRef(content())
  let frame = 0
  // The first step after a start is due at once; revealedLength caps the endless time since the
  // last one.
  let steppedAt = -Infinity

  function step(now: number) {
    if (now - steppedAt >= SHORTEST_STEP_MS) {
      shown.value = content().slice(0, revealedLength(content(), shown.value.length, now - steppedAt))
      steppedAt = now
    }
    frame = shown.value.length < content().length ? requestAnimationFrame(step) : 0
  }

  function stop() {
    cancelAnimationFrame(frame)
    frame = 0
    steppedAt = -Infinity
  }

  watch([content, enabled], ([text, smooth]) => {
    const unseen = document.hidden || matchMedia('(prefers-reduced-motion: reduce)').matches
    // A text that no longer begins with what is shown was replaced, not extended, so there is
    // nothing to reveal gradually.
    if (!smooth || unseen || !text.startsWith(shown.value)) {
      stop()
      shown.value = text
    } else if (!frame && text !== shown.value) frame = requestAnimationFrame(step)
  })
  onScopeDispose(stop)

  return readonly(shown)
}

/** The further it lags behind, the faster it goes; and it never cuts a character in two. */
export function revealedLength(text: string, shown: number, elapsedMs: number) {
  // With 100 characters to go the pace is 600 a second, so a step of 32 ms reveals 20 (19.2
  // rounded up). With 8 or fewer to go it stays at 48 a second.
  const perSecond = Math.max(48, 6 * (text.length - shown))
  const more = Math.max(1, Math.ceil((perSecond * Math.min(elapsedMs, LONGEST_STEP_MS)) / 1000))
  const length = Math.min(text.length, shown + more)
  // A cut right after the first half of a surrogate pair takes the second half along.
  return length < text.length && /[\ud800-\udbff]/.test(text[length - 1]!) ? length + 1 : length
}
