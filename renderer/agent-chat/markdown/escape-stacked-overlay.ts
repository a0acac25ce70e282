import { useZIndex } from 'element-plus'
import { defineComponent, h, nextTick, shallowRef, watch, type Component, type PropType } from 'vue'
import { translateUi } from '#renderer/i18n'
import { TEXT_ENTRY } from '#renderer/kit'

/** The layers of those that are open. */
const layers = new Set<number>()

const KIT_DIALOGS = '.fx-dialog, .el-overlay, .el-drawer'

/** An overlay of the renderer that takes its turn among ours: Escape closes the topmost one, and only that. */
export const escapeStackedOverlay = (overlay: Component, cancels = false) =>
  defineComponent({
    inheritAttrs: false,
    props: { open: Boolean, close: Function as PropType<() => void> },
    emits: ['update:open', 'cancel'],
    setup(props, { attrs, slots, emit }) {
      makeOverlayRoom()
      const { nextZIndex } = useZIndex()
      const layer = shallowRef<number>()

      function close() {
        if (props.close) return props.close()
        if (cancels) emit('cancel')
        emit('update:open', false)
      }

      watch(
        () => props.open,
        (open, _, onClosed) => {
          if (!open) return
          nextZIndex() // for its backdrop
          layer.value = nextZIndex()
          const stopListening = listenForEscape(layer.value, close)
          const before = document.activeElement as HTMLElement | null
          onClosed(() => {
            stopListening()
            before?.focus({ preventScroll: true })
          })
          // only pictures close in a way of their own
          if (!cancels) void nextTick(() => enterModal(props.close ? '图片预览' : '全屏预览'))
        },
        { immediate: true },
      )

      return () =>
        h(
          overlay,
          {
            ...attrs,
            open: props.open,
            zIndex: layer.value,
            'onUpdate:open': (open: boolean) => emit('update:open', open),
            // left to itself, a modal closes at any Escape
            ...(cancels ? { onCancel: () => emit('cancel') } : { close: () => {} }),
          },
          slots,
        )
    },
  })

/** The renderer makes it after its first text, whose overlays would open without any style, below the window. */
function makeOverlayRoom() {
  const id = 'stream-markdown-overlay'
  if (document.getElementById(id)) return
  document.body.append(Object.assign(document.createElement('div'), { id, className: 'stream-markdown' }))
}

function listenForEscape(layer: number, close: () => void) {
  const listening = new AbortController()
  let pressed = false

  function onKey(event: KeyboardEvent) {
    const inField = event.target instanceof Element && event.target.closest(TEXT_ENTRY)
    if (event.key !== 'Escape' || inField || Math.max(...layers) > layer) return
    if (event.type === 'keydown' && liesUnderDialog(layer)) return
    event.stopImmediatePropagation()
    if (event.type === 'keyup' && pressed) close()
    pressed = event.type === 'keydown'
  }

  layers.add(layer)
  for (const type of ['keydown', 'keyup'] as const)
    window.addEventListener(type, onKey, { capture: true, signal: listening.signal })
  return () => {
    layers.delete(layer)
    listening.abort()
  }
}

const liesUnderDialog = (layer: number) =>
  [...document.querySelectorAll(KIT_DIALOGS)].some(
    dialog => dialog.checkVisibility() && Number(getComputedStyle(dialog).zIndex) > layer,
  )

/** The library's dialog has no name, and leaves the keyboard to what lies behind it. */
function enterModal(name: string) {
  const modal = [...document.querySelectorAll<HTMLElement>('[data-stream-markdown=modal]')].at(-1)
  if (!modal) return
  Object.assign(modal, { role: 'dialog', ariaLabel: translateUi(name), tabIndex: -1 })
  modal.focus({ preventScroll: true })
}
