import { useEventListener } from '@vueuse/core'
import { computed, shallowRef } from 'vue'
import { sameJson } from '#contracts/json'
import type { Picture } from './picture.ts'

/** In a tool with settings: all that one press or key changes is a step that can be undone. */
export function useToolSteps<Settings extends object>(
  picture: Picture,
  read: () => Settings,
  show: (settings: Settings) => unknown,
) {
  const undone = shallowRef<readonly Settings[]>([])
  const done = shallowRef<readonly Settings[]>([])
  /** As they were at the last press or key. */
  const before = shallowRef<Settings>()
  const hasChanged = () => before.value !== undefined && !sameJson(before.value, read())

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
    to.value = [...to.value, read()]
    show(target)
    before.value = read()
  }
  picture.note({
    steps: {
      canUndo: computed(() => done.value.length > 0 || hasChanged()),
      canRedo: computed(() => undone.value.length > 0 && !hasChanged()),
      undo: () => go(done, undone),
      redo: () => go(undone, done),
    },
  })
}
