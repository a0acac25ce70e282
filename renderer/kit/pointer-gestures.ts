export type Gesture = MouseEvent | TouchEvent

const viewOf = ({ view }: Gesture) => view ?? window
const isTouch = (event: Event): event is TouchEvent => event.type.startsWith('touch')

/**
 * Calls back once when a gesture ends in a way that its own listeners may never hear of: the window loses focus or is
 * hidden, or the pointer is taken away. With `released`, letting go counts too. The answer stops watching.
 */
export function watchGestureEnd(start: Gesture, ended: () => void, { released = false } = {}) {
  const view = viewOf(start)
  const pointerId = 'pointerId' in start ? start.pointerId : undefined
  const touches = isTouch(start) ? [...start.changedTouches].map(({ identifier }) => identifier) : []
  const isOwn = (event: PointerEvent) =>
    pointerId === undefined ? !isTouch(start) && event.pointerType === 'mouse' : event.pointerId === pointerId
  const over = new AbortController()

  function watch<Name extends keyof WindowEventMap>(
    name: Name,
    ends: (event: WindowEventMap[Name]) => boolean = () => true,
  ) {
    const listener = (event: WindowEventMap[Name]) => {
      if (!ends(event)) return
      over.abort()
      ended()
    }
    view.addEventListener(name, listener, { capture: true, signal: over.signal })
  }
  watch('blur', ({ target }) => target === view)
  watch('pagehide')
  watch('visibilitychange' as 'blur', () => view.document.hidden)
  watch('pointercancel', isOwn)
  watch('lostpointercapture', event => pointerId !== undefined && isOwn(event))
  watch('pointerdown', isOwn)
  watch('pointermove', event => isOwn(event) && event.buttons === 0)
  watch('touchcancel', ({ changedTouches }) =>
    [...changedTouches].some(({ identifier }) => touches.includes(identifier)),
  )
  if (released) watch('pointerup', isOwn)
  return () => over.abort()
}

/** Ends a gesture for those who still wait for its release. */
export function endGesture(start: Gesture) {
  const options = { bubbles: true, cancelable: true }
  if (isTouch(start)) {
    const changedTouches = [...start.changedTouches]
    start.target?.dispatchEvent(new TouchEvent('touchcancel', { ...options, changedTouches }))
    return
  }
  const { clientX, clientY } = start
  const view = viewOf(start)
  view.dispatchEvent(new MouseEvent('mouseup', { ...options, view, clientX, clientY }))
}
