import { onScopeDispose, shallowRef } from 'vue'
import { watchGestureEnd } from './pointer-gestures.ts'

export type DragHandlers = {
  /** With how far the pointer has come since the press, in pixels of the screen. */
  move: (event: PointerEvent, travel: { x: number; y: number }) => void
  /** Released, or else taken away. */
  end?: (released: boolean) => void
}

/** One drag at a time, by the primary button. The element that was pressed keeps the pointer until it ends. */
export function usePointerDrag() {
  const finish = shallowRef<(released: boolean) => void>()
  const stop = () => finish.value?.(false)
  onScopeDispose(stop)

  /** `begin` isn't asked where the press starts no drag. */
  function start(press: PointerEvent, begin: () => DragHandlers) {
    if (press.button !== 0 || finish.value) return
    const element = press.currentTarget as HTMLElement
    const { move, end } = begin()
    const listening = new AbortController()
    const on = (name: 'pointermove' | 'pointerup', handler: (event: PointerEvent) => void) =>
      element.addEventListener(name, event => event.pointerId === press.pointerId && handler(event), {
        signal: listening.signal,
      })
    const follow = (event: PointerEvent) =>
      move(event, { x: event.clientX - press.clientX, y: event.clientY - press.clientY })

    const stopWatching = watchGestureEnd(press, stop)
    finish.value = released => {
      finish.value = undefined
      listening.abort()
      stopWatching()
      if (element.hasPointerCapture(press.pointerId)) element.releasePointerCapture(press.pointerId)
      end?.(released)
    }
    element.setPointerCapture(press.pointerId)
    on('pointermove', follow)
    on('pointerup', event => {
      if (event.clientX !== press.clientX || event.clientY !== press.clientY) follow(event)
      finish.value?.(true)
    })
  }

  return { start, stop, dragging: () => finish.value !== undefined }
}
