import { watch } from 'vue'

const STILL = { transform: 'translate(0px, 0px)' }

/**
 * The browser divides a page into layers anew at every change of a transform, also of a layer that is only shifted,
 * unless an animation has told it that it will be. This one adds nothing, never runs, and is there while it moves.
 */
export function shiftWithoutLayers(element: () => Element | null | undefined, moves: () => boolean) {
  watch(
    moves,
    (now, _, onCleanup) => {
      const animation = now && element()?.animate([STILL, STILL], { duration: 1, composite: 'add' })
      if (!animation) return
      animation.pause()
      onCleanup(() => animation.cancel())
    },
    { flush: 'post' },
  )
}
