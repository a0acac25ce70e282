import { computed, inject, onScopeDispose, provide, shallowReactive, type InjectionKey } from 'vue'

type Edited = () => boolean

const editsKey: InjectionKey<Set<Edited>> = Symbol('what is typed into the settings')

/** For the settings as a whole: whether closing them would lose something that was typed into one of their pages. */
export function provideUnsavedEdits() {
  const holders = shallowReactive(new Set<Edited>())
  provide(editsKey, holders)
  return computed(() => [...holders].some(edited => edited()))
}

/** For whoever holds a text until the user saves it. */
export function holdEdits(edited: Edited) {
  const holders = inject(editsKey, null)
  holders?.add(edited)
  onScopeDispose(() => holders?.delete(edited))
}
