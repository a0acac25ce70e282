/*
 * Holds the place of a window as reactive state and changes it through dragging, docking, edge
 * resizing and changes of the page. A press only records a candidate drag; the first move that is
 * long enough captures the pointer and makes it active. The geometry functions compute each new
 * place within a freshly measured or already stored room. The press and click handlers share one
 * flag, so a press has to be seen before the click that follows it.
 */
import { useEventListener, useResizeObserver } from '@vueuse/core'
import { shallowRef, watch } from 'vue'
import type { ChatHost } from '#renderer/agent-chat/chat-host'
import { useLang } from '#renderer/language'
import { isDesktopApp } from '#renderer/local-files'
import {
  firstPlace,
  inRoom,
  moveEdge,
  placeWindow,
  type Edge,
  type Room,
  type WindowPlace,
} from './window-geometry.ts'

type AgentWindowDrag = {
  press: PointerEvent
  element: HTMLElement
  from: WindowPlace
  /** A move begins only once it is clearly no click. */
  active: boolean
}

const LEAST_MOVE = 6
const TITLE_BAR = 48

/** What is pressed, written in or selected; the window is moved by all the rest, and by its title. */
const IN_USE = `button, input, textarea, select, a, label, [contenteditable], p, pre, code, .el-input, .el-select,
  .resize-handle, .messageBubble, .messageInput, .pending-panel, .message-list__scroll:not(:has(.agentEmptyState))`

/** Where the window is, and how it is moved and resized. */
export function useWindowPlace(host: ChatHost, open: () => boolean) {
  const place = shallowRef(firstPlace(measureAgentViewport(host)))
  const drag = shallowRef<AgentWindowDrag>()
  /** The click that ends a move isn't meant for what lies under it. */
  let moved = false

  function followPage() {
    // The drag's starting place carries the old room, and a further move would put that room back.
    endDrag()
    place.value = inRoom(place.value, measureAgentViewport(host))
  }
  useEventListener(window, 'resize', followPage)
  useResizeObserver(host.page, followPage)
  watch([open, useLang().dir], followPage)

  function toggleDock() {
    // A drag begins undocked, so its next move would undo the docking.
    endDrag()
    place.value = placeWindow({ ...place.value, docked: !place.value.docked })
  }

  function takePointer(begun: AgentWindowDrag) {
    // Capturing at the press already would send a plain click to the window instead of to the
    // element under the pointer.
    begun.element.setPointerCapture(begun.press.pointerId)
    drag.value = { ...begun, active: true }
  }

  function onPress(press: PointerEvent) {
    moved = false
    const target = press.target as Element
    const grips = target.closest('.conversationHistoryTrigger') || !target.closest(IN_USE)
    // A docked window can't be dragged, and a second press doesn't replace a drag that is under
    // way.
    if (!grips || place.value.docked || press.button !== 0 || drag.value) return
    drag.value = { press, element: press.currentTarget as HTMLElement, from: place.value, active: false }
  }

  function onMove({ pointerId, clientX, clientY }: PointerEvent) {
    if (drag.value?.press.pointerId !== pointerId) return
    const { press, from, active } = drag.value
    const [dx, dy] = [clientX - press.clientX, clientY - press.clientY]
    // Moving 4 right and 4 down is about 5.7 pixels and still a click. Once the drag is active,
    // short distances count too, so the window can return to where it began.
    if (!active && Math.hypot(dx, dy) < LEAST_MOVE) return
    if (!active) takePointer(drag.value)
    moved = true
    // Counted from the place at the press, so that limits hit on the way leave no lasting offset
    // from the pointer.
    place.value = placeWindow(from, from.left + dx, from.top + dy)
  }

  function endDrag() {
    const { element, press } = drag.value ?? {}
    drag.value = undefined
    // Releasing a pointer that is no longer active throws, hence the check.
    if (press && element?.hasPointerCapture(press.pointerId)) element.releasePointerCapture(press.pointerId)
  }

  // As a getter, this attaches the listeners at the press and removes them once the drag is
  // cleared.
  const whileDragging = () => drag.value && window
  useEventListener(whileDragging, 'pointermove', onMove as EventListener, { capture: true })
  useEventListener(whileDragging, ['pointerup', 'pointercancel'], endDrag, { capture: true })
  useEventListener(whileDragging, 'blur', endDrag)

  function onClick(event: MouseEvent) {
    // Clicks made by keyboard or script have a detail of 0 and pass.
    if (moved && event.detail > 0) event.stopImmediatePropagation()
    moved = false
  }

  function resize(edges: readonly Edge[], width: number, height: number) {
    // Each edge starts from the result of the one before, so a corner can be given as two edges.
    place.value = edges.reduce(
      (place, edge) => moveEdge(place, edge, edge === 'bottom' ? height : width),
      place.value,
    )
  }

  return { place, drag, toggleDock, onPress, onClick, resize }
}

function measureAgentViewport({ page, controls }: ChatHost): Room {
  const top = Math.max(isDesktopApp() ? TITLE_BAR : 0, page().getBoundingClientRect().top)
  // Without controls, Infinity leaves the page's own height as the limit.
  const bottom = Math.min(innerHeight, (controls()?.getBoundingClientRect().top ?? Infinity) - 12)
  return {
    top,
    width: innerWidth,
    height: Math.max(0, bottom - top),
    fullHeight: Math.max(0, innerHeight - top),
    rtl: document.dir === 'rtl',
  }
}
