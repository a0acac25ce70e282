import { ref, shallowRef } from 'vue'
import type { ComputerStatus, QuorDesktop } from '#contracts/desktop/bridge'

/** Whether the agent may work on this device, and where. The main process keeps both; this only asks it. */
export function useDeviceAccess() {
  const status = shallowRef<ComputerStatus>()
  const busy = ref(false)
  /** A message key. */
  const notice = ref('')

  async function runComputerAction(action: (bridge: QuorDesktop) => Promise<ComputerStatus>) {
    if (busy.value) return
    busy.value = true
    notice.value = ''
    // why a call failed isn't shown: the status says all that a user can act on
    const answer = window.quorDesktop && (await action(window.quorDesktop).catch(() => undefined))
    const valid = typeof answer?.enabled === 'boolean' && typeof answer.directory === 'string'
    if (valid) status.value = answer
    notice.value = status.value?.error ?? (valid ? '' : '操作未完成，请重试。')
    busy.value = false
  }

  void runComputerAction(bridge => bridge.computerStatus())

  return {
    status,
    busy,
    notice,
    toggleComputerAccess: () =>
      runComputerAction(bridge => {
        if (status.value?.error) return bridge.computerStatus()
        return status.value?.enabled ? bridge.disableComputer() : bridge.enableComputer()
      }),
    chooseWorkingFolder: () => runComputerAction(bridge => bridge.chooseComputerDirectory()),
    revealWorkingFolder: () => void window.quorDesktop?.revealComputerDirectory().catch(() => {}),
  }
}
