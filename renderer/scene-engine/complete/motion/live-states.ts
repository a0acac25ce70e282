import type { Object3D } from 'three'

/** What a manager keeps of each object that it moves, until the object leaves its parent. */
export function createLiveStates<Subject extends Object3D, State>(onForget?: (state: State) => void) {
  const states = new Map<Subject, State>()

  function forget(object: Subject) {
    const state = states.get(object)
    object.removeEventListener('removed', onRemoved)
    if (states.delete(object)) onForget?.(state!)
  }
  const onRemoved = ({ target }: { target: unknown }) => forget(target as Subject)

  return {
    forget,
    set(object: Subject, state: State) {
      forget(object)
      states.set(object, state)
      object.addEventListener('removed', onRemoved)
    },
    clear: () => [...states.keys()].forEach(forget),
    [Symbol.iterator]: () => states.entries(),
  }
}
