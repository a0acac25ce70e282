import { onScopeDispose, shallowRef } from 'vue'
import type { UpdateStatus } from '#contracts/desktop/bridge'

/** How far the app's update is; nothing in a browser, and until the app has told. */
export function useUpdateStatus() {
  const status = shallowRef<UpdateStatus>()
  const bridge = window.quorDesktop
  if (bridge) {
    onScopeDispose(bridge.onUpdateStatus(next => (status.value = next)))
    bridge.updateStatus().then(
      first => (status.value ??= first),
      () => undefined, // the next event tells
    )
  }
  return status
}
