import { useEventListener } from '@vueuse/core'
import { reactive, ref, watch } from 'vue'
import { tellPage } from '#renderer/page'

/** An open menu or dialog of the widget kit takes the Escape key first. */
const POPUPS = '.el-popper[aria-hidden=false], .el-overlay, .fx-select-menu, .pg-menu, .fx-dialog'
const popupShown = () => [...document.querySelectorAll(POPUPS)].some(popup => popup.checkVisibility())

/** The settings lie over any surface, which stays as it is beneath them. */
export function useSettingsOverlay() {
  const isOpen = ref(false)
  /** The page of the settings to begin with. */
  const panel = ref<string>()
  let before: Element | null = null

  function open(first?: unknown) {
    panel.value = typeof first === 'string' ? first : undefined
    if (!isOpen.value) before = document.activeElement
    isOpen.value = true
  }

  function close() {
    if (!isOpen.value) return
    isOpen.value = false
    requestAnimationFrame(() => {
      if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true })
    })
  }

  watch(isOpen, shown => {
    if (shown) document.body.dataset.quorvexSettingsUi = '1'
    else delete document.body.dataset.quorvexSettingsUi
    tellPage('quor-settings-visible', { open: shown })
  })
  useEventListener(window, 'quor-desktop-settings', event => open((event as CustomEvent).detail?.panel))
  useEventListener(window, 'keydown', event => {
    if (isOpen.value && event.key === 'Escape' && !event.defaultPrevented && !popupShown()) close()
  })

  return reactive({ isOpen, panel, open, close })
}
