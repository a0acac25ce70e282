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
  /** The edges that follow the pointer; none when the whole window does. */
  edges: readonly Edge[]
  press: PointerEvent
  element: HTMLElement
  from: WindowPlace
  /** A move begins only once it is clearly no click. */
  active: boolean
}

const LEAST_MOVE = 6
const KEY_STEP = 16
const TITLE_BAR = 48

/** What is pressed, written in or selected; the window is moved by all the rest, and by its title. */
const IN_USE = `button, input, textarea, select, a, label, [contenteditable], p, pre, code, .el-input, .el-select,
  .resizeHandle, .messageBubble, .messageInput, .pending-panel, .message-list__scroll:not(:has(.agentEmptyState))`

/** Where the window is, and the ways to move and resize it. */
export function useWindowPlace(host: ChatHost, open: () => boolean) {
  const place = shallowRef(firstPlace(measureAgentViewport(host)))
  const drag = shallowRef<AgentWindowDrag>()
  /** The click that ends a move isn't meant for what lies under it. */
  let moved = false

  function followPage() {
    endDrag()
    place.value = inRoom(place.value, measureAgentViewport(host))
  }
  useEventListener(window, 'resize', followPage)
  useResizeObserver(host.page, followPage)
  watch([open, useLang().dir], followPage)

  function toggleDock() {
    endDrag()
    place.value = placeWindow({ ...place.value, docked: !place.value.docked })
  }

  function begin(press: PointerEvent, edges: readonly Edge[]) {
    if (press.button !== 0 || drag.value) return
    drag.value = {
      edges,
      press,
      element: press.currentTarget as HTMLElement,
      from: place.value,
      active: false,
    }
    if (edges.length) takePointer(drag.value)
  }

  function takePointer(begun: AgentWindowDrag) {
    begun.element.setPointerCapture(begun.press.pointerId)
    drag.value = { ...begun, active: true }
  }

  function onPress(event: PointerEvent) {
    moved = false
    const target = event.target as Element
    const grips = target.closest('.conversationHistoryTrigger') || !target.closest(IN_USE)
    if (grips && !place.value.docked) begin(event, [])
  }

  function onMove({ pointerId, clientX, clientY }: PointerEvent) {
    if (drag.value?.press.pointerId !== pointerId) return
    const { edges, press, from, active } = drag.value
    const [dx, dy] = [clientX - press.clientX, clientY - press.clientY]
    if (!active && Math.hypot(dx, dy) < LEAST_MOVE) return
    if (!active) takePointer(drag.value)
    moved = !edges.length
    place.value = moved
      ? placeWindow(from, from.left + dx, from.top + dy)
      : edges.reduce((place, edge) => moveEdge(place, edge, edge === 'bottom' ? dy : dx), from)
  }

  function endDrag() {
    const { element, press } = drag.value ?? {}
    drag.value = undefined
    if (press && element?.hasPointerCapture(press.pointerId)) element.releasePointerCapture(press.pointerId)
  }

  const whileDragging = () => drag.value && window
  useEventListener(whileDragging, 'pointermove', onMove as EventListener, { capture: true })
  useEventListener(whileDragging, ['pointerup', 'pointercancel'], endDrag, { capture: true })
  useEventListener(whileDragging, 'blur', endDrag)

  function onClick(event: MouseEvent) {
    if (moved && event.detail > 0) event.stopImmediatePropagation()
    moved = false
  }

  function resizeByKey(event: KeyboardEvent, edges: readonly Edge[]) {
    const upright = event.key === 'ArrowUp' || event.key === 'ArrowDown'
    const edge = event.key.startsWith('Arrow') && edges.find(each => (each === 'bottom') === upright)
    if (!edge) return
    event.preventDefault()
    place.value = moveEdge(
      place.value,
      edge,
      ['ArrowUp', 'ArrowLeft'].includes(event.key) ? -KEY_STEP : KEY_STEP,
    )
  }

  return { place, drag, toggleDock, onPress, onClick, beginResize: begin, resizeByKey }
}

function measureAgentViewport({ page, controls }: ChatHost): Room {
  const top = Math.max(isDesktopApp() ? TITLE_BAR : 0, page().getBoundingClientRect().top)
  const bottom = Math.min(innerHeight, (controls()?.getBoundingClientRect().top ?? Infinity) - 12)
  return {
    top,
    width: innerWidth,
    height: Math.max(0, bottom - top),
    fullHeight: Math.max(0, innerHeight - top),
    rtl: document.dir === 'rtl',
  }
}
