import { StorageSerializers, useEventListener, useLocalStorage, useResizeObserver } from '@vueuse/core'
import { computed, onMounted, shallowRef, watch } from 'vue'
import type { ChatHost } from '#renderer/agent-chat'
import { LAYOUT_EVENT } from '#renderer/canvas/core/graph/free-lanes'
import { usePointerDrag } from '#renderer/kit'
import { useLang } from '#renderer/language'
import { clampButton, dockedButton, type ButtonPlace, type ButtonRoom } from './agent-button-place.ts'

const LEAST_MOVE = 4

/**
 * The agent's button stands beside the canvas's controls, and over the documents beside their title, where it covers
 * nothing of them; until the user puts it elsewhere.
 */
export function useAgentButton({ directory, page, controls }: ChatHost, onClick: () => void) {
  const stored = useLocalStorage<ButtonPlace | null>(`quorvex.agent-button.${directory}`, null, {
    serializer: StorageSerializers.object,
    writeDefaults: false,
    onError() {}, // it then stands in its usual place
  })
  const dragged = shallowRef<ButtonPlace>()
  const room = shallowRef<ButtonRoom>()
  const bar = shallowRef<HTMLElement>()

  function layOut() {
    const whole = page().getBoundingClientRect()
    bar.value =
      controls() ?? page().querySelector<HTMLElement>('.document-panel:not([inert]) h1') ?? undefined
    const box = bar.value?.getBoundingClientRect()
    room.value = {
      page: whole,
      controls: box && { x: box.x - whole.x, y: box.y - whole.y, width: box.width, height: box.height },
    }
  }
  onMounted(layOut)
  useResizeObserver([page, bar], layOut)
  useEventListener(window, LAYOUT_EVENT, layOut)
  watch(useLang().dir, layOut, { flush: 'post' }) // all changes sides, and no size

  const place = computed(() => {
    if (!room.value) return undefined
    const own = dragged.value ?? stored.value
    const valid = own && Number.isFinite(own.left) && Number.isFinite(own.top)
    return valid ? clampButton(own, room.value) : dockedButton(room.value, document.dir === 'rtl')
  })

  const pointer = usePointerDrag()
  let wasDragged = false
  const listeners = {
    pointerdown(press: PointerEvent) {
      wasDragged = false
      const own = (press.currentTarget as Element).getBoundingClientRect()
      const whole = page().getBoundingClientRect()
      pointer.start(press, () => ({
        move(_, { x, y }) {
          if (!wasDragged && Math.hypot(x, y) < LEAST_MOVE) return
          dragged.value = { left: own.x - whole.x + x, top: own.y - whole.y + y }
          wasDragged = true
        },
        end() {
          if (dragged.value) stored.value = place.value
          dragged.value = undefined
        },
      }))
    },
    click: ({ detail }: MouseEvent) => (wasDragged && detail > 0) || onClick(),
  }

  return { place, dragging: computed(() => dragged.value !== undefined), listeners }
}
