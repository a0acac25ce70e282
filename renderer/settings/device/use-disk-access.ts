import { useEventListener, useTimeoutFn } from '@vueuse/core'
import { ref } from 'vue'
import type { QuorDesktop } from '#contracts/desktop/bridge'
import { translateUi } from '#renderer/i18n'

/** Full Disk Access on macOS. It is given in the system's settings, so it is looked at whenever the user comes back. */
export function useDiskAccess(bridge: QuorDesktop) {
  const state = ref<'checking' | 'granted' | 'missing' | 'unknown'>('checking')
  const icon = ref('/quorvex-logo.png')

  async function probeDiskAccess() {
    const found = await bridge.computerDiskAccess().catch(() => 'unknown' as const)
    if (['granted', 'missing', 'unknown'].includes(found)) state.value = found
  }
  const afterFocus = useTimeoutFn(probeDiskAccess, 350, { immediate: false })
  const afterOpening = useTimeoutFn(probeDiskAccess, 1200, { immediate: false })
  useEventListener(window, 'focus', () => afterFocus.start())

  function recheck() {
    state.value = 'checking'
    return probeDiskAccess()
  }

  async function openDiskAccessSettings() {
    const texts = { title: 'Quorvex', hint: translateUi('拖动到系统设置'), close: translateUi('关闭') }
    await bridge.openComputerPermissions(...(state.value === 'granted' ? [] : [texts])).catch(() => {}) // the steps say how to go there by hand
    afterOpening.start()
  }

  void recheck()
  bridge.computerAppIcon().then(
    url => url.startsWith('data:image/') && (icon.value = url),
    () => {}, // the page's own icon will do
  )

  return {
    state,
    icon,
    recheck,
    openDiskAccessSettings,
    dragApp: () => void bridge.dragComputerApp().catch(() => {}),
  }
}
