import { inject, provide, shallowReactive, type InjectionKey } from 'vue'

const key: InjectionKey<Map<string, boolean>> = Symbol('expansions')

/** What the user has opened or closed. The list keeps it, since its rows go when they are scrolled away. */
export function provideExpansions() {
  const chosen = shallowReactive(new Map<string, boolean>())
  provide(key, chosen)
  return chosen
}

export function useExpansions() {
  const chosen = inject(key)!
  const isOpen = (name: string, byDefault = false) => chosen.get(name) ?? byDefault
  return {
    isOpen,
    toggle: (name: string, byDefault = false) => void chosen.set(name, !isOpen(name, byDefault)),
  }
}
