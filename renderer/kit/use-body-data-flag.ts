import { toValue, watch, type MaybeRefOrGetter } from 'vue'

const holders = new Map<string, number>()

/** Keeps `data-<name>` on the page's body while the flag is true here or anywhere else. */
export function useBodyDataFlag(name: string, flag: MaybeRefOrGetter<boolean>) {
  const count = (change: 1 | -1) => {
    const left = (holders.get(name) ?? 0) + change
    holders.set(name, left)
    document.body.toggleAttribute(`data-${name}`, left > 0)
  }
  const follow = (on: boolean, _before: unknown, onCleanup: (release: () => void) => void) => {
    if (!on) return
    count(1)
    onCleanup(() => count(-1))
  }
  watch(() => toValue(flag), follow, { immediate: true, flush: 'sync' })
}
