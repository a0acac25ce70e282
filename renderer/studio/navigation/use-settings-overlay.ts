import { useEventListener } from '@vueuse/core'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { tellPage } from '#renderer/page'

/** An open menu or dialog of the widget kit takes the Escape key first. */
const POPUPS = '.el-popper[aria-hidden=false], .el-overlay, .fx-select-menu, .pg-menu, .fx-dialog'
const popupShown = () => [...document.querySelectorAll(POPUPS)].some(popup => popup.checkVisibility())

/** The settings lie over any surface, which stays as it is beneath them. */
export function useSettingsOverlay() {
  const isOpen = ref(false)
  /** The page of the settings to begin with. */
  const panel = ref<string>()
  /** Something typed there isn't saved. */
  const edited = ref(false)
  /** What comes once they are closed, while the user is asked about their edits. */
  const next = shallowRef<() => unknown>()
  let before: Element | null = null

  function open(first?: unknown) {
    panel.value = typeof first === 'string' ? first : undefined
    if (!isOpen.value) before = document.activeElement
    isOpen.value = true
  }

  /** Closes them and goes on; where something typed would be lost, only if the user agrees. */
  function close(then: () => unknown = () => {}) {
    next.value = then
    if (!edited.value) discard()
  }

  function discard() {
    const then = next.value
    next.value = undefined
    edited.value = false
    if (isOpen.value) {
      isOpen.value = false
      requestAnimationFrame(() => {
        if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true })
      })
    }
    then?.()
  }

  const stay = () => (next.value = undefined)

  watch(isOpen, shown => {
    if (shown) document.body.dataset.quorvexSettingsUi = '1'
    else delete document.body.dataset.quorvexSettingsUi
    tellPage('quor-settings-visible', { open: shown })
  })
  useEventListener(window, 'quor-desktop-settings', event => open((event as CustomEvent).detail?.panel))
  useEventListener(window, 'keydown', event => {
    if (isOpen.value && event.key === 'Escape' && !event.defaultPrevented && !popupShown()) close()
  })

  const leaving = computed(() => Boolean(next.value))
  return reactive({ isOpen, panel, edited, leaving, open, close, stay, discard })
}
