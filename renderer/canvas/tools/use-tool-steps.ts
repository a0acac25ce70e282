import { useEventListener } from '@vueuse/core'
import { computed, shallowRef, type Ref } from 'vue'
import { sameJson } from '#contracts/json'
import type { Steps } from '#renderer/canvas/core/history/tool-steps'
import { provideToolSteps } from '#renderer/canvas/node-kit/tool-actions/secondary-tools'

/**
 * In a tool with settings: all that one press or key changes is a step that can be undone. `read` gives nothing while they
 * are still being worked out.
 */
export function useToolSteps<Settings extends object>(
  { busy }: { busy: Readonly<Ref<boolean>> },
  read: () => Settings | undefined,
  show: (settings: Settings) => unknown,
) {
  const undone = shallowRef<readonly Settings[]>([])
  const done = shallowRef<readonly Settings[]>([])
  /** As they were at the last press or key. */
  const before = shallowRef<Settings>()
  function hasChanged() {
    const now = read()
    return before.value !== undefined && now !== undefined && !sameJson(before.value, now)
  }

  function commit() {
    if (hasChanged()) {
      done.value = [...done.value, before.value!]
      undone.value = []
    }
    before.value = read()
  }
  const begin = (event: Event) => (event as KeyboardEvent).repeat || commit()
  useEventListener(window, ['pointerdown', 'keydown'], begin, { capture: true })

  function go(from: typeof done, to: typeof done) {
    commit()
    const target = from.value.at(-1)
    if (!target) return
    from.value = from.value.slice(0, -1)
    to.value = [...to.value, read()!]
    show(target)
    before.value = read()
  }
  const steps: Steps = {
    canUndo: computed(() => done.value.length > 0 || hasChanged()),
    canRedo: computed(() => undone.value.length > 0 && !hasChanged()),
    undo: () => go(done, undone),
    redo: () => go(undone, done),
  }
  provideToolSteps(() => (busy.value ? undefined : steps))
}
